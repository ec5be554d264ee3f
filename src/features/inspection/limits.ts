/** What one request may hold. */

export const MAX_FRAMES = 4;
/** Shorter base64 texts hold no picture. */
export const MIN_FRAME_LENGTH = 32;
/** The longest base64 text of one picture, some 2 MB of it. */
export const MAX_FRAME_LENGTH = 2_800_000;
export const MIN_GOAL_LENGTH = 4;
