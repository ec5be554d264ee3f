/** The health checks as lines to read, one a check. */
import type { Check, SystemHealth } from './channels.ts';

type Checks = Partial<SystemHealth['checks']>;

const TITLES: readonly (readonly [
  string,
  (checks: Checks) => Check | undefined,
  (checks: Checks) => string,
])[] = [
  ['Internet (DNS)', (c) => c.internet, (c) => c.internet?.message ?? ''],
  ['Platform API', (c) => c.backend_api, (c) => c.backend_api?.message || c.backend_api?.url || ''],
  ['GCP / Gemini API', (c) => c.gcp_api, (c) => (c.gcp_api ? gcpDetail(c.gcp_api) : '')],
  [
    'Workspace disk R/W',
    (c) => c.workspace_disk,
    (c) => c.workspace_disk?.message || c.workspace_disk?.path || '',
  ],
  ['PHP compiler', (c) => c.compilers?.php, (c) => toolDetail(c.compilers?.php)],
  ['NODE compiler', (c) => c.compilers?.node, (c) => toolDetail(c.compilers?.node)],
  ['PYTHON compiler', (c) => c.compilers?.python, (c) => toolDetail(c.compilers?.python)],
];

const toolDetail = (tool: SystemHealth['checks']['compilers']['php'] | undefined): string =>
  tool?.version || tool?.message || '';

const gcpDetail = ({ configured, reachable, message }: SystemHealth['checks']['gcp_api']): string =>
  [configured ? 'key configured' : 'key missing', reachable ? 'API reachable' : 'API unreachable', message]
    .filter(Boolean)
    .join(' · ');

/** "OK — Internet (DNS): resolved"; a check that is missing counts as an issue. */
export const checkLines = (checks: Checks): string[] =>
  TITLES.map(([title, check, detail]) => {
    const said = detail(checks);
    return `${check(checks)?.ok ? 'OK' : 'ISSUE'} — ${title}${said && `: ${said}`}`;
  });
