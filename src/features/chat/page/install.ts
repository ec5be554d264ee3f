import { assistantColumn } from '../../workbench/page/places.ts';
import { AiColumn } from './ai-column.tsx';
import { followAltKey } from './file-link.tsx';

export function installChat(): void {
  assistantColumn.value = AiColumn;
  followAltKey();
}
