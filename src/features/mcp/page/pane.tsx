/** The settings' panel about MCP: which programs the folder names, and the tools that they offer. It starts none unasked. */
import './pane.css';
import { useSignal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { WholeText } from '../../../ui/whole-text.tsx';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { Card } from '../../settings/page/card.tsx';
import { showInSettings } from '../../settings/page/message.ts';
import type { ToolList } from '../records.ts';
import { listTools, mayStart, WHAT_STARTS } from './tools.ts';

/**
 * Limits the list on the page alone: the status still gives the full number of tools of each
 * server.
 */
const MOST_TOOLS = 80;
const LONGEST_DESCRIPTION = 200;

/**
 * After a failure there may be nothing but a message, so whoever reads an answer has to supply its
 * own defaults.
 */
type Answer = Partial<ToolList>;

export function McpPane() {
  const shown = useSignal<Answer>({ message: 'No MCP servers loaded.' });
  const isBusy = useSignal(false);
  // Does not reject: a failure becomes an answer with a message, so the buttons are freed in
  // either case. Such an answer replaces the whole earlier one, and the lists of servers and tools
  // disappear with it.
  const fill = async (load: () => Promise<Answer>) => {
    isBusy.value = true;
    shown.value = await load().catch(({ message }: Error) => ({
      message: message || 'Could not load MCP tools',
    }));
    isBusy.value = false;
  };
  // Opening the panel just looks and starts nothing. `void` keeps the promise from being returned,
  // since an effect's return value is meant to be its cleanup.
  useEffect(() => void fill(desktopIDE.mcpLook), []);
  const { tools = [], servers = [] } = shown.value;
  return (
    <Card
      title="MCP"
      about="Connect external tools via the Model Context Protocol. Servers are configured in .qav/mcp.json. Agent can call them with call_mcp_tool (you confirm each call)."
    >
      <div class="settings-buttons">
        <button type="button" disabled={isBusy.value} onClick={() => void fill(enableDemo)}>
          Enable QAV demo server
        </button>
        <button type="button" disabled={isBusy.value} onClick={() => void fill(refresh)}>
          Refresh tools
        </button>
      </div>
      <output class="mcp-status aside" aria-busy={isBusy.value}>
        {isBusy.value && <span class="spinner" aria-hidden="true" />}
        {statusOf(shown.value)}
      </output>
      {servers.length > 0 && (
        <dl class="mcp-servers" aria-label="Servers">
          {servers.map(({ name, command }) => (
            <div key={name}>
              <dt>{name}</dt>
              <dd>
                <code class="aside">{command}</code>
              </dd>
            </div>
          ))}
        </dl>
      )}
      {tools.length > 0 && (
        <ul class="mcp-tools" aria-label="Tools">
          {tools.slice(0, MOST_TOOLS).map(({ server, name, description }) => (
            <li key={`${server}/${name}`}>
              {server}/{name}
              <small>{description.slice(0, LONGEST_DESCRIPTION) || 'MCP tool'}</small>
            </li>
          ))}
        </ul>
      )}
    </Card>
  );
}

/**
 * With two tools from `it` and a failed `gone`, this gives 'it: 2 tool(s) · gone: no-such-program
 * was not found', followed by the path in brackets if there is one. Empty parts are dropped, so no
 * separator is left over.
 */
function statusOf({ servers = [], path, message }: Answer): string {
  const rows = servers.map(
    (row) => `${row.name}: ${row.ok ? `${row.tool_count} tool(s)` : row.message || 'error'}`,
  );
  const text = [...rows, message].filter(Boolean).join(' · ') || 'No MCP servers in .qav/mcp.json';
  return path ? `${text} (${path})` : text;
}

/**
 * The order matters: look, ask, then list. The list comes after the answers, so it can already
 * start what was just allowed. If the look fails, its answer is shown and nobody is asked.
 */
async function refresh(): Promise<Answer> {
  const known = await desktopIDE.mcpLook();
  if (!known.ok) return known;
  // The commands are shown in full, since the person agrees to exactly these.
  const ask = (commands: string) =>
    confirm({
      title: 'Start MCP servers',
      message: (
        <>
          {WHAT_STARTS}
          <WholeText text={commands} />
        </>
      ),
      confirmLabel: 'Start',
    });
  await mayStart(known.servers, ask, { again: true });
  return listTools();
}

/**
 * Asks nothing further, as pressing the button is the agreement. The answer is returned after a
 * failure too, so the panel's status shows the reason beside the notice.
 */
async function enableDemo(): Promise<Answer> {
  const answer = await desktopIDE.mcpEnableDemo();
  if (answer.ok) showInSettings(`Demo MCP enabled (${answer.tools.length} tool(s))`);
  else showInSettings(answer.message || 'Could not enable demo MCP', 6_000);
  return answer;
}
