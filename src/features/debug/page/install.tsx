/** Puts debugging into the workbench: breakpoints at once, the rest when its section first shows. */
import './marks.css';
import { Bug } from 'lucide-preact';
import { lazy } from '../../../ui/lazy.tsx';
import { currentDocument } from '../../editor/page/documents.ts';
import { focusedLine } from '../../editor/page/editors.ts';
import { addLineMarks, gutter } from '../../editor/page/marks.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { addPanelTab, addSidebarSection } from '../../workbench/page/places.ts';
import { followBreakpoints, linesIn, toggleBreakpoint } from './breakpoints.ts';

export function installDebug(): void {
  followBreakpoints();
  addLineMarks(({ path }) => linesIn(path).map((line) => ({ line, glyph: 'debug-breakpoint' })));
  gutter.value = {
    onPress: toggleBreakpoint,
    preview: ({ path }, line) => (linesIn(path).includes(line) ? undefined : 'debug-breakpoint-preview'),
  };
  addCommands(
    {
      id: 'start-debugging',
      label: 'Start Debugging',
      run: async () => (await import('./session.ts')).startDebugging(),
    },
    {
      id: 'toggle-breakpoint',
      label: 'Toggle Breakpoint',
      run() {
        const document = currentDocument.peek();
        const line = focusedLine();
        if (document && line) toggleBreakpoint(document, line);
      },
    },
  );
  addSidebarSection({
    id: 'debug',
    label: 'Debug',
    order: 50,
    icon: Bug,
    view: lazy(async () => (await import('./debug-section.tsx')).DebugSection),
    actions: lazy(async () => (await import('./debug-section.tsx')).DebugState),
  });
  addPanelTab({
    id: 'debug',
    label: 'Debug Console',
    order: 40,
    view: lazy(async () => (await import('./debug-section.tsx')).DebugConsole),
    actions: lazy(async () => (await import('./debug-section.tsx')).DebugConsoleActions),
  });
}
