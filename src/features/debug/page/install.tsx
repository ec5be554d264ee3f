/** Puts debugging into the workbench: breakpoints at once, the rest when its section first shows. */
import './marks.css';
import { Bug } from 'lucide-preact';
import { lazy } from '../../../ui/lazy.tsx';
import { currentDocument } from '../../editor/page/documents.ts';
import { focusedLine, isLineInView } from '../../editor/page/editors.ts';
import { addLineMarks, gutter } from '../../editor/page/marks.ts';
import { saveForProgram } from '../../editor/page/saving.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { addPanelTab, addSidebarSection } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import { readForFolder } from '../../workspace/page/storage.ts';
import {
  allBreakpoints,
  followBreakpoints,
  hasDebugger,
  linesIn,
  PROFILES,
  program,
  toggleBreakpoint,
} from './breakpoints.ts';

/**
 * Reaches session.ts only through import() inside callbacks, because loading that module already
 * adds commands, a context source and an event listener at its top level.
 */
export function installDebug(): void {
  followBreakpoints();
  // F5 starts the one that was chosen there.
  folder.subscribe(() => void (readForFolder(PROFILES) && import('./session.ts')));
  addLineMarks(({ path }) => linesIn(path).map((line) => ({ line, glyph: 'debug-breakpoint' })));
  gutter.value = {
    onPress: toggleBreakpoint,
    preview: (document, line) =>
      linesIn(document.path).includes(line) || !hasDebugger(document)
        ? undefined
        : 'debug-breakpoint-preview',
  };
  addCommands(
    {
      id: 'start-debugging',
      label: 'Start Debugging',
      run: async () => (await import('./session.ts')).startDebugging(),
    },
    {
      id: 'debug-current-file',
      label: 'Run to Breakpoint',
      // Asked through the program object each time, since session.ts puts its own isPicked there
      // once it loads.
      enabled: () => program.isPicked() || allBreakpoints().length > 0,
      async run() {
        // Document and save are taken before the first await: while session.ts loads, the person
        // may switch files or type on, and neither may change what runs. The save is handed on as
        // a promise for runToBreakpoint to await.
        const document = currentDocument.peek();
        const saving = saveForProgram(folder.peek());
        return (await import('./session.ts')).runToBreakpoint(document, saving);
      },
    },
    {
      id: 'toggle-breakpoint',
      label: 'Toggle Breakpoint',
      run() {
        const document = currentDocument.peek();
        const line = focusedLine();
        if (!document || !line) return;
        // A program that stops shows its line, and the cursor may be far from there.
        const shown = isLineInView(line) ? line : program.lineIn(document.path);
        toggleBreakpoint(document, shown ?? line);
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
    onChoose: async () => (await import('./session.ts')).openConsole(),
  });
}
