/** The sidebar's section for runs: what is run and how, its configurations, and how it goes. */
import './run.css';
import { FileCode2, FolderOpen, Package, Play, Sparkles, Square } from 'lucide-preact';
import { Fold, LabelButton } from '../../../ui/controls.tsx';
import { RUNTIMES } from '../runtimes.ts';
import { LastLines, SessionBadge } from './last-lines.tsx';
import { isPackaging, packageForThisComputer } from './package.ts';
import { ProgramFields } from './program-fields.tsx';
import { askAboutRun, browse, config, hint, latest, runForm, stopRun, takeCurrentFile } from './run.ts';

/**
 * `latest` can be the session of a package as well as that of a run, as package.ts puts its own
 * there. The badge then tells how the packaging goes.
 */
export const RunBadge = () => <SessionBadge of={latest.value} />;

/**
 * Both folds keep their state under this one key and are told apart by `name`, so the two names
 * have to differ.
 */
const FOLDS = 'kuv_ide_run_fold_state';

/**
 * Subscribes to `isPackaging` and `latest` by reading them: the Package button is blocked for as
 * long as a package is being made, and the last lines change over to whichever session began last.
 * Stop is not tied to `isActive`, since that tells of this window alone.
 */
export function RunSection() {
  return (
    <div class="folds">
      <Fold title="Run Configurations" storageKey={FOLDS} name="configurations">
        <Configurations />
      </Fold>
      <Fold title="Run & output" storageKey={FOLDS} name="run">
        <div class="beside equal pairs">
          <LabelButton icon={Play} label="Run" id="runStartBtn" class="primary" onClick={runForm} />
          {/* What another window has started can be stopped here too. */}
          <LabelButton icon={Square} label="Stop" id="runStopBtn" onClick={stopRun} />
          <LabelButton
            icon={Package}
            label="Package"
            id="runPackageBtn"
            data-tip="Package for this computer (Python, C/C++, simple web)"
            disabled={isPackaging.value}
            onClick={packageForThisComputer}
          />
          <LabelButton
            icon={Sparkles}
            label="Ask QAV"
            id="runAskQavBtn"
            data-tip="Send run output to QAV Agent"
            onClick={askAboutRun}
          />
        </div>
        <p class="run-hint run-about">
          Package: shareable zip for this OS — Python, C/C++, or HTML/CSS/JS website.
        </p>
        <LastLines id="runOutput" of={latest.value} empty="No run output yet." />
      </Fold>
    </div>
  );
}

/**
 * A component of its own, so that a new hint renders the form and not the whole section. Enter in
 * the arguments and the Run button both call `runForm`, so the two ways to start cannot drift
 * apart. The ids are in the order that `ProgramFields` expects: choice, new, save, remove.
 */
function Configurations() {
  // The hint is a live region that the file field names as its description, so its id has to stay
  // `part` followed by "Hint".
  const { text, isGood } = hint.value;
  return (
    <>
      <ProgramFields
        of={config}
        label="Run configuration"
        none="No configs"
        placeholders={['Config name', 'Arguments (optional)']}
        runtimes={RUNTIMES}
        ids={['runConfigSelect', 'runNewConfigBtn', 'runSaveConfigBtn', 'runDeleteConfigBtn']}
        part="run"
        onStart={runForm}
      >
        <div class="beside equal">
          <LabelButton icon={FolderOpen} label="Browse" id="runBrowseTargetBtn" onClick={browse} />
          <LabelButton
            icon={FileCode2}
            label="Current"
            id="runUseCurrentBtn"
            data-tip="The file in the editor"
            onClick={takeCurrentFile}
          />
        </div>
      </ProgramFields>
      <p id="runHint" class="run-hint run-about" aria-live="polite" data-good={isGood}>
        {text}
      </p>
    </>
  );
}
