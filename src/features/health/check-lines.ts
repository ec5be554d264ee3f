/** The health checks as lines to read, one a check, and which of them stand in the way of work. */
import type { Check, SystemHealth, ToolCheck } from './channels.ts';

type Checks = Partial<SystemHealth['checks']>;

interface Row {
  readonly title: string;
  readonly check: (checks: Checks) => Check | undefined;
  readonly detail: (checks: Checks) => string | undefined;
  /** Whether its failure stops work; a language that one does not use, or a folder yet to be opened, does not. */
  readonly isNeeded?: (checks: Checks) => boolean;
  /** Says something of the person's machine. */
  readonly isLocal?: boolean;
}

const compiler = (title: string, find: (checks: Checks) => ToolCheck | undefined): Row => ({
  title,
  check: find,
  detail: (checks) => find(checks)?.version || find(checks)?.message,
  isLocal: true,
});

const ROWS: readonly Row[] = [
  { title: 'Internet (DNS)', check: (c) => c.internet, detail: (c) => c.internet?.message },
  {
    title: 'Platform API',
    check: (c) => c.backend_api,
    detail: (c) => c.backend_api?.message || c.backend_api?.url,
    isNeeded: () => true,
  },
  {
    title: 'AI service',
    check: (c) => c.gcp_api,
    detail: (c) => c.gcp_api && aiDetail(c.gcp_api),
    isNeeded: () => true,
  },
  {
    title: 'Workspace disk R/W',
    check: (c) => c.workspace_disk,
    detail: (c) => c.workspace_disk?.message || c.workspace_disk?.path,
    isNeeded: (c) => Boolean(c.workspace_disk?.path),
    isLocal: true,
  },
  compiler('PHP compiler', (c) => c.compilers?.php),
  compiler('NODE compiler', (c) => c.compilers?.node),
  compiler('PYTHON compiler', (c) => c.compilers?.python),
];

const aiDetail = ({ configured, reachable, message }: SystemHealth['checks']['gcp_api']): string =>
  message || (!configured ? 'The platform has no key for it.' : reachable ? '' : 'It does not answer.');

export interface CheckLine {
  /** "OK — Internet (DNS): resolved"; a check that is missing counts as an issue. */
  readonly text: string;
  readonly stopsWork: boolean;
}

export const checkLines = (checks: Checks, { hasDesktop = true } = {}): CheckLine[] =>
  ROWS.filter(({ isLocal }) => hasDesktop || !isLocal).map(({ title, check, detail, isNeeded }) => {
    const isOk = check(checks)?.ok === true;
    const said = detail(checks);
    return {
      text: `${isOk ? 'OK' : 'ISSUE'} — ${title}${said ? `: ${said}` : ''}`,
      stopsWork: !isOk && isNeeded?.(checks) === true,
    };
  });
