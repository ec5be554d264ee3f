/** The sidebar's section for tasks, and for the page that a task may serve. */
import './run.css';
import { Play, Square } from 'lucide-preact';
import { useEffect, useRef } from 'preact/hooks';
import { Fold, LabelButton } from '../../../ui/controls.tsx';
import { closedUp } from '../../../unseen.ts';
import { openBestPreview, openDevServerInBrowser } from '../../preview/page/preview.ts';
import { devServer, findDevServer } from '../../preview/page/ways.ts';
import { LastLines, SessionBadge } from './last-lines.tsx';
import { askedFrom } from './open-tasks.ts';
import { SavedChoice } from './saved-choice.tsx';
import { form, runTask, task } from './tasks.ts';

const FOLDS = 'kuv_ide_tasks_fold_state';

export const TaskBadge = () => <SessionBadge of={task} />;

export const TasksSection = () => (
  <div class="folds">
    <Fold title="Task definition" storageKey={FOLDS} name="definition">
      <Definition />
    </Fold>
    <Fold title="Live preview" storageKey={FOLDS} name="preview" open={false}>
      <Preview />
    </Fold>
    <Fold title="Run & output" storageKey={FOLDS} name="run">
      <div class="beside equal">
        <LabelButton icon={Play} label="Run Task" id="taskRunBtn" class="primary" onClick={runTask} />
        <LabelButton icon={Square} label="Stop Task" id="taskStopBtn" onClick={task.program.stop} />
      </div>
      <LastLines id="taskOutput" of={task} empty="No task output yet." />
    </Fold>
  </div>
);

/**
 * Reading the signal here renders the field anew whenever somebody asks for the tasks. Text that
 * is typed or pasted reaches the form as one line: a line end with the blanks around it becomes a
 * single blank, so "npm run\n  dev" turns into "npm run dev".
 */
function Definition() {
  const command = useRef<HTMLTextAreaElement>(null);
  const from = askedFrom.value;
  // The focus waits for an effect because the ref is empty until the field is in the page. Setting
  // the signal to null renders once more, and that run ends at the first check.
  useEffect(() => {
    if (!from) return;
    // Once: the section shows again by itself, with the next folder.
    askedFrom.value = null;
    // Who has gone elsewhere meanwhile types there. A row of a menu is gone by now.
    if (from === document.activeElement || !from.checkVisibility()) command.current!.focus();
  }, [from]);
  return (
    <SavedChoice
      of={form}
      label="Task"
      none="No tasks"
      ids={['taskSelect', 'taskNewBtn', 'taskSaveBtn', 'taskDeleteBtn']}
      nameLabel="Task name"
      placeholder="Task name"
      isKeptByRunning
    >
      {/* All of the line shows: it may come from a website, and each part of it runs. */}
      <textarea
        ref={command}
        rows={1}
        class="run-path run-command"
        aria-label="Command"
        placeholder="e.g. npm run dev -- --open  or  npx vite"
        spellcheck={false}
        value={form.now.value.command}
        onInput={(event) =>
          form.edit({ command: closedUp(event.currentTarget.value.replace(/\s*\n\s*/g, ' ')) })
        }
        onKeyDown={(event) => {
          // Other keys keep their usual effect.
          if (event.key !== 'Enter') return;
          // Without this the textarea would also put a line end into the command.
          event.preventDefault();
          void runTask();
        }}
      />
    </SavedChoice>
  );
}

/**
 * The first button calls through an arrow function, since openBestPreview takes a path as its
 * argument and would otherwise be handed the click event.
 */
function Preview() {
  // Looks for the server once each time the fold's content is mounted. The `void` matters: an
  // effect may return only a cleanup function, and findDevServer would give it something else.
  useEffect(() => void findDevServer(), []);
  return (
    <div class="fields">
      <p class="run-hint">Preview URL: {devServer.value.url}</p>
      <button type="button" id="taskOpenLivePreviewBtn" onClick={() => openBestPreview()}>
        Open in Live Preview
      </button>
      <button type="button" id="taskOpenDevServerBtn" onClick={openDevServerInBrowser}>
        Open in system browser
      </button>
    </div>
  );
}
