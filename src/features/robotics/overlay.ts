/** Where marks and their labels stand over a picture that is fitted whole into its element. All lengths in px. */

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** The part of the element that the picture fills. */
function getContainedImageRect(element: Size, picture: Size): Size & Point {
  const scale = Math.min(element.width / (picture.width || 1), element.height / (picture.height || 1));
  const width = picture.width * scale;
  const height = picture.height * scale;
  return { x: (element.width - width) / 2, y: (element.height - height) / 2, width, height };
}

/** A place in the picture, 0 to 1 each way, as a place in the element. */
export const placeMark = (at: Point, element: Size, picture: Size): Point => {
  const rect = getContainedImageRect(element, picture);
  return { x: rect.x + at.x * rect.width, y: rect.y + at.y * rect.height };
};

const LONGEST_LABEL = 28;

export const cutLabel = (label: string): string =>
  label.length > LONGEST_LABEL ? `${label.slice(0, LONGEST_LABEL - 1)}…` : label;

/** The left end of a label's baseline: beside its mark, and inside the element. */
export const placeLabel = (mark: Point, textWidth: number, { width, height }: Size): Point => ({
  x: Math.max(4, Math.min(mark.x + 10, width - textWidth - 10)),
  y: Math.min(height - 6, Math.max(14, mark.y - 10)),
});
