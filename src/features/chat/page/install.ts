import { assistantColumn } from '../../layout/page/places.ts';
import { AiColumn } from './AiColumn.tsx';
import { followAltKey } from './FileLink.tsx';

export function installChat(): void {
  assistantColumn.value = AiColumn;
  followAltKey();
}
