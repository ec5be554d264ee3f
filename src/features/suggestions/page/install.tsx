/** Puts the suggestions into the editors' place, behind a button beside the tabs. */
import { Lightbulb } from 'lucide-preact';
import { IconButton } from '../../../ui/controls.tsx';
import { lazy } from '../../../ui/lazy.tsx';
import { openMenu } from '../../../ui/menu.tsx';
import { onShown } from '../../editor/page/events.ts';
import { addCommands, chordText, findCommand, labelOf, runCommand } from '../../workbench/page/commands.ts';
import { addDocumentView, addEditorAction } from '../../workbench/page/places.ts';
import { closeEditorSuggestions, hideEditorSuggestions, isOpen, openEditorSuggestions } from './panel.ts';

/**
 * The command, the button and the view meet in the isOpen signal of the panel: the command changes
 * it through the panel's functions, and the view is handed the signal itself.
 */
export function installSuggestions(): void {
  addCommands({
    id: 'open-suggestions',
    label: 'Open suggestions',
    // One command both opens and closes. The state is read when it runs, so it is right however
    // the panel was last closed.
    run: () => (isOpen.peek() ? closeEditorSuggestions() : openEditorSuggestions()),
  });
  addEditorAction({ id: 'suggestions', label: 'Suggestions', order: 50, view: HubButton });
  // The view is imported on demand, which keeps its code and its styles out of what this module
  // loads at once.
  addDocumentView({
    id: 'suggestions',
    label: 'Editor Suggestions',
    order: 1,
    view: lazy(async () => (await import('./editor-suggestions.tsx')).EditorSuggestions),
    isOpen,
    showText: hideEditorSuggestions,
  });
  // A document that comes on show would otherwise stay hidden behind the suggestions.
  onShown(hideEditorSuggestions);
}

/** What its menu offers, as far as it exists. */
const OFFERED = [
  ['open-suggestions', 'editorAiHubSuggestionsItem'],
  ['check-updates', 'editorAiHubUpdatesItem'],
] as const;

function HubButton() {
  // The entries are gathered at each click, so a command that was added after the button was drawn
  // is offered too.
  const show = (button: Element) =>
    openMenu(
      button,
      OFFERED.flatMap(([name, id]) => {
        const command = findCommand(name);
        const run = () => runCommand(name);
        // The empty array makes flatMap drop a missing command. Without "check-updates", which is
        // not added here, the menu has one entry.
        return command ? [{ id, label: labelOf(command), hint: chordText(name), run }] : [];
      }),
      { id: 'editorAiHubMenu', label: 'Suggestions and updates', place: 'below-end' },
    );
  return (
    <IconButton
      icon={Lightbulb}
      id="editorAiHubBtn"
      data-spare
      label="Suggestions and updates"
      aria-haspopup="menu"
      onClick={(event) => show(event.currentTarget)}
    />
  );
}
