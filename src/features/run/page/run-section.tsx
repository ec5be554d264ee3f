/** The sidebar's section for runs: what is run and how, its configurations, and how it goes. */
import './run.css';
import { FileCode2, FolderOpen, Package, Play, Sparkles, Square } from 'lucide-preact';
import { Fold } from '../../../ui/controls.tsx';
import { RUNTIMES } from '../runtimes.ts';
import { LastLines, SessionBadge } from './last-lines.tsx';
import { isPackaging, packageForThisComputer } from './package.ts';
import { ProgramFields } from './program-fields.tsx';
import { askAboutRun, browse, config, hint, latest, runForm, stopRun, takeCurrentFile } from './run.ts';

export const RunBadge = () => <SessionBadge of={latest.value} />;

const FOLDS = 'kuv_ide_run_fold_state';

export function RunSection() {
  return (
    <div class="folds">
      <Fold title="Run Configurations" storageKey={FOLDS} name="configurations">
        <Configurations />
      </Fold>
      <Fold title="Run & output" storageKey={FOLDS} name="run">
        <div class="beside equal pairs">
          <button type="button" id="runStartBtn" class="primary" onClick={runForm}>
            <Play size={14} />
            Run
          </button>
          {/* What another window has started can be stopped here too. */}
          <button type="button" id="runStopBtn" onClick={stopRun}>
            <Square size={14} />
            Stop
          </button>
          <button
            type="button"
            id="runPackageBtn"
            data-tip="Package for this computer (Python, C/C++, simple web)"
            disabled={isPackaging.value}
            onClick={packageForThisComputer}
          >
            <Package size={14} />
            Package
          </button>
          <button
            type="button"
            id="runAskQavBtn"
            data-tip="Send run output to QAV Agent"
            onClick={askAboutRun}
          >
            <Sparkles size={14} />
            Ask QAV
          </button>
        </div>
        <p class="run-hint run-about">
          Package: shareable zip for this OS — Python, C/C++, or HTML/CSS/JS website.
        </p>
        <LastLines id="runOutput" of={latest.value} empty="No run output yet." />
      </Fold>
    </div>
  );
}

function Configurations() {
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
          <button type="button" id="runBrowseTargetBtn" onClick={browse}>
            <FolderOpen size={14} />
            Browse
          </button>
          <button
            type="button"
            id="runUseCurrentBtn"
            data-tip="The file in the editor"
            onClick={takeCurrentFile}
          >
            <FileCode2 size={14} />
            Current
          </button>
        </div>
      </ProgramFields>
      <p id="runHint" class="run-hint run-about" aria-live="polite" data-good={isGood}>
        {text}
      </p>
    </>
  );
}
