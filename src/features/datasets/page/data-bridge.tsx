/** Brings business data in, and shows what is there. On the left what one does, on the right what one has. */
import './data-bridge.css';
import { useEffect } from 'preact/hooks';
import { useFileDrop } from '../../../ui/file-drop.ts';
import { hasBusinessPage, openBusinessPage } from '../../solutions/page/pages.ts';
import type { BridgeInfo, EnterpriseDatasetManifest } from '../channels.ts';
import { Datasets } from './dataset-table.tsx';
import { bridgeInfo, followDatasets } from './datasets.ts';
import { DemoPackCard } from './demo-pack-card.tsx';
import { ImportCard, letGoOfPicked, picked, takeDropped } from './import-card.tsx';
import { Preview, preview, RESTING } from './preview.tsx';

/**
 * Lays the page out and ties its cards to state that lives in other modules. DataBridge reads the
 * bridgeInfo signal and hands it to Storage and Datasets, so both render from the same answer of
 * the host. Mounting starts followDatasets, which asks at once and again after each change the
 * host reports. A file dropped anywhere on the page goes to takeDropped, and what comes of it
 * returns through the signals picked and preview. These outlive the component, so leaving the page
 * has to clear them.
 */
const FORMAT_LABELS = ['CSV', 'TSV', 'JSON', 'XML', 'XLSX', 'XLS', 'Parquet', 'SQL', 'TXT'];
const CONNECTORS = ['MySQL', 'PostgreSQL', 'SQL Server', 'REST API', 'Google Sheets', 'SFTP'];

export function DataBridge() {
  // isOver is taken out because it is a state and no handler; the rest is spread onto the root
  // element, so the whole page accepts a drop. The promise is not awaited, as its outcome arrives
  // through signals.
  const { isOver, ...drop } = useFileDrop((files) => void takeDropped(files));
  useEffect(() => {
    // The empty dependency list makes this run once for each mount. Without the call to stop,
    // every visit would leave one more listener behind.
    const stop = followDatasets();
    return () => {
      stop();
      // Whoever comes back begins anew, at the top.
      preview.value = RESTING;
      // A file chosen but not imported would otherwise still be waiting at the next visit,
      // together with its typed name.
      letGoOfPicked();
    };
  }, []);
  // Reading value subscribes the page, so each refresh renders it anew. Until the first answer
  // this is undefined, and NextSteps stays away because no dataset is known to be readable.
  const info = bridgeInfo.value;
  return (
    <div id="dataBridgePage" class="data-bridge" data-dropping={isOver || undefined} {...drop}>
      <header>
        <p class="business-eyebrow">QAV Data Bridge</p>
        <h1>Local Data Ingestion & Export</h1>
        <p class="business-lead">
          Datasets from client ERP, MES, WMS, Excel, SQL exports and APIs are imported into local QAV
          Enterprise storage, so that QAV Business MIS AI can generate reports.
        </p>
      </header>
      <div class="data-bridge-do">
        <ImportCard />
        <DemoPackCard />
      </div>
      <div class="data-bridge-have">
        <Storage info={info} />
        {info?.datasets.some(isReadable) && hasBusinessPage('ev-mis') && <NextSteps />}
        <Datasets all={info?.datasets} />
        <Preview isImporting={picked.value !== undefined} />
        <Connectors />
      </div>
    </div>
  );
}

/** Of the others only the file is kept. */
const isReadable = ({ format, columns, rowCount }: EnterpriseDatasetManifest) =>
  format !== 'xml' && columns.length > 0 && rowCount !== 0;

/**
 * Path and count have something to show before the host answers, "—" and 0. The friendly label
 * needs the platform and both paths, so it waits for info.
 */
function Storage({ info }: { info: BridgeInfo | undefined }) {
  return (
    <section class="business-card data-bridge-storage">
      <div>
        <h2>Data folder on this computer</h2>
        <p>
          <code id="dataBridgeRootPath">{info?.rootPath ?? '—'}</code>{' '}
          {info && <span id="dataBridgePathFriendly">{buildFriendlyPathLabel(info)}</span>}
        </p>
        <p>
          Imported MIS files are copied here for dashboards and QAV Enterprise AI. Nothing is uploaded unless
          you export it or ask QAV Enterprise AI, which gets sums and first rows of the datasets ticked there.
        </p>
        <Chips all={['datasets', 'imports', 'exports', 'audit']} />
      </div>
      <div>
        <h2>Imported datasets</h2>
        <output id="dataBridgeDatasetCount">{info?.datasets.length ?? 0}</output>
      </div>
      <div>
        <h2>Supported formats</h2>
        <Chips id="dataBridgeFormatChips" all={FORMAT_LABELS} />
      </div>
    </section>
  );
}

/**
 * The text serves as key too, so one list must not hold the same text twice.
 */
const Chips = ({ id, all }: { id?: string; all: readonly string[] }) => (
  <ul id={id} class="data-bridge-chips">
    {all.map((text) => (
      <li key={text} class="business-chip aside">
        {text}
      </li>
    ))}
  </ul>
);

function buildFriendlyPathLabel({ rootPath, documentsPath, platform }: BridgeInfo): string {
  if (platform === 'win32') return 'Windows: Documents\\QAV-Enterprise';
  if (platform === 'darwin') return 'Mac: Documents/QAV-Enterprise';
  // Reached on other platforms alone; the two above have fixed labels. With documentsPath
  // "/home/me/Documents", a rootPath of "/home/me/Documents/QAV-Enterprise" gives the first label,
  // and "/data/QAV-Enterprise" the second.
  const isInDocuments = rootPath.startsWith(documentsPath);
  return isInDocuments ? 'Linux / Mac: Documents/QAV-Enterprise' : 'Your Documents folder → QAV-Enterprise';
}

/**
 * The page renders this only while hasBusinessPage('ev-mis') holds, and the button opens that same
 * id, so the two must change together.
 */
function NextSteps() {
  return (
    <section id="dataBridgeNextSteps" class="data-bridge-next row">
      <div>
        <h2>What to do next</h2>
        <p>Imported files are stored locally and ready for MIS dashboards and QAV Enterprise AI.</p>
      </div>
      <ol>
        <li>
          Open MIS Reports → <strong>Launch EV MIS Demo</strong> and use the Imported Analytics tab for all
          charts.
        </li>
        <li>Switch module tabs to see the matching charts as pie, bar, line and stacked views.</li>
        <li>Use PNG / PDF on each chart card, or Export full report (PDF).</li>
      </ol>
      <button id="dataBridgeLaunchDemoBtn" type="button" onClick={() => openBusinessPage('ev-mis')}>
        Launch EV MIS Demo
      </button>
    </section>
  );
}

const Connectors = () => (
  <section class="data-bridge-connectors row">
    <div>
      <h2>
        Connectors <span class="business-chip aside">Coming soon</span>
      </h2>
      <p>SQL, REST API, Google Sheets, and scheduled sync in the next enterprise release.</p>
    </div>
    <Chips all={CONNECTORS} />
  </section>
);
