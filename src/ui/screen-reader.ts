/**
 * Whether the lines of the editors and what terminals say stand where a screen reader finds them. No page can tell whether
 * there is one, and for all others each key would take longer.
 */
import { storedSwitch } from './storage.ts';

export const hasScreenReader = storedSwitch('kuv.ide.screenReader', false);
