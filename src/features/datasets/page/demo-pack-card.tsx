/** Writes the sample files of the demo company, and may import them at once. */
import { useSignal } from '@preact/signals';
import { FolderOpen } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { showStatus } from '../../status/page/status.ts';
import { bridgeInfo, refreshDatasets } from './datasets.ts';

/**
 * Has the host write the sample files and tells what came of it. generate keeps the outcome in
 * signals of the card, then refreshes the shared bridgeInfo, so that the table learns of new
 * datasets. openFolder prefers the folder of the latest run and falls back on the one in
 * bridgeInfo, which makes a pack from an earlier visit reachable. The card's own signals end with
 * it, so the result text is gone once the page is left.
 */
const DEMO_PACK = [
  ['11 datasets', 'Production output, downtime, inventory, dispatch, vendors, finance, alerts'],
  ['6 formats each', 'CSV, TSV, JSON, XML, SQL, TXT · Excel-ready CSV'],
  ['Folder', 'demo-pack/Volt-Jun2026/ under the QAV Enterprise data folder'],
] as const;

export function DemoPackCard() {
  const autoImport = useSignal(true);
  const isBusy = useSignal(false);
  const result = useSignal<{ text: string; isError?: boolean } | undefined>(undefined);
  const packDir = useSignal('');

  async function generate(): Promise<void> {
    // Disables the button, so that a second click cannot start another run while this one is under
    // way.
    isBusy.value = true;
    result.value = { text: 'Generating demo files…' };
    const answer = await desktopIDE.enterpriseBridgeGenerateDemoPack({ autoImport: autoImport.peek() });
    // Comes before the answer is looked at, so the button returns after a refusal as well as after
    // a success.
    isBusy.value = false;
    if (!answer.ok) {
      result.value = { text: answer.message || 'Demo pack generation failed.', isError: true };
      return showStatus(result.value.text);
    }
    // Set on success alone: after a failed run the folder of an earlier one can still be opened.
    packDir.value = answer.packDir;
    const imported = autoImport.peek()
      ? ` Imported ${answer.importedCount} CSV dataset(s) into Data Bridge.`
      : '';
    // The space in front lets the sentences be joined as they are, and one that does not apply
    // leaves no gap. A single kept file "vendors.csv" gives " Left as they are, with rows of your
    // own: vendors.csv."
    const kept = answer.kept.length
      ? ` Left as they are, with rows of your own: ${answer.kept.join(', ')}.`
      : '';
    result.value = {
      text: `Created ${answer.fileCount} files for ${answer.company.name}.${imported}${kept}`,
    };
    showStatus(result.value.text);
    // Needed without the automatic import too, since demoPackExists and demoPackDir come with the
    // same answer. Standing last, it does not hold up the result.
    await refreshDatasets();
  }

  async function openFolder(): Promise<void> {
    // packDir is empty until this card has generated a pack. The button is disabled while there is
    // neither that nor a pack the host knows of.
    const path = packDir.peek() || bridgeInfo.peek()?.demoPackDir || '';
    const answer = await desktopIDE.enterpriseBridgeOpenPath({ path });
    showStatus(answer.ok ? 'Opened demo pack folder.' : answer.message || 'Could not open folder.');
  }

  return (
    <section class="business-card" aria-labelledby="data-bridge-demo">
      <h2 id="data-bridge-demo">Generate demo data pack</h2>
      <p>
        Sample files that match the Volt Energy ⚡ EV dashboard demo. Share them with customer IT teams, who
        replace the rows with real exports in the same columns.
      </p>
      <dl>
        {DEMO_PACK.map(([term, text]) => (
          <div key={term}>
            <dt>{term}</dt>
            <dd>{text}</dd>
          </div>
        ))}
      </dl>
      <label class="data-bridge-also row">
        <input
          id="dataBridgeDemoAutoImport"
          type="checkbox"
          checked={autoImport.value}
          onChange={(event) => (autoImport.value = event.currentTarget.checked)}
        />
        Also import CSV files into Data Bridge automatically
      </label>
      <div class="data-bridge-pick row aside">
        <button id="dataBridgeGenerateDemoBtn" type="button" disabled={isBusy.value} onClick={generate}>
          Generate demo pack
        </button>
        <button
          id="dataBridgeOpenDemoFolderBtn"
          type="button"
          class="quiet"
          disabled={!packDir.value && !bridgeInfo.value?.demoPackExists}
          onClick={openFolder}
        >
          <FolderOpen size={16} />
          Open demo folder
        </button>
      </div>
      {result.value && (
        <p
          id="dataBridgeDemoPackResult"
          class="data-bridge-result"
          aria-live="polite"
          data-error={result.value.isError || undefined}
        >
          {result.value.text}
        </p>
      )}
    </section>
  );
}
