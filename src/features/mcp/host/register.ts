/** Answers what the page asks about MCP, and gives the agent its tools. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { recordOf } from '../../../json.ts';
import { atomicWriteUtf8FileSync } from '../../userdata/host/atomic-write.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { requireFolder } from '../../workspace/host/active.ts';
import { mcpChannels } from '../channels.ts';
import { addServer, readMcpConfig, writeMcpConfig } from './config.ts';
import { type McpServers, openServers } from './servers.ts';

const DEMO = 'qav_demo';
/** Seen from the sources, or from what is built of them. */
const DEMO_SERVER = ['../../../..', '../..']
  .map((folder) => join(import.meta.dirname, folder, 'mcp', 'qav-demo-server.js'))
  .find((path) => existsSync(path))!;

/** A page that is loaded again is back sooner, in ms. */
const RELOAD_MS = 10_000;

export function registerMcp({ bridge, userData }: { bridge: Bridge; userData: UserData }): McpServers {
  const servers = openServers(userData);
  const { handle } = bridge;

  handle(mcpChannels.mcpList, () => servers.list(openFolder(), 'start'));
  handle(mcpChannels.mcpLook, () => servers.list(openFolder(), 'look'));
  handle(mcpChannels.mcpDecide, async ({ ids, isAllowed }) => {
    await servers.decide(openFolder(), ids.map(String), isAllowed === true);
    return {};
  });
  handle(mcpChannels.mcpGetConfig, () => readMcpConfig(openFolder()));
  handle(mcpChannels.mcpSaveConfig, (request) => {
    writeMcpConfig(openFolder(), recordOf(request.servers));
    return readMcpConfig(openFolder());
  });
  handle(mcpChannels.mcpEnableDemo, async () => {
    const folder = openFolder();
    // An update takes the version away that it comes with.
    const script = join(userData.folder, 'qav-demo-server.mjs');
    atomicWriteUtf8FileSync(script, readFileSync(DEMO_SERVER, 'utf8'));
    const server = { command: process.execPath, args: [script], env: {}, disabled: false, cwd: '' };
    addServer(folder, DEMO, server);
    // Not what the file then says: it may hold another one under the same name.
    servers.allow(folder, server);
    return { ...(await servers.list(folder, 'start')), demo_server: script };
  });
  handle(mcpChannels.mcpCallTool, async (request) => {
    const folder = openFolder();
    const [server, tool] = [request.server, request.tool].map((name) => String(name ?? '').trim());
    if (!server || !tool) throw new Refusal(NO_TOOL, { error: NO_TOOL });
    return servers.callTool(folder, { server, tool, arguments: recordOf(request.arguments) });
  });

  bridge.onOpened((window) => {
    window.onClosed(() => {
      setTimeout(() => bridge.windows().length || servers.end(), RELOAD_MS).unref();
    });
  });
  return servers;
}

const openFolder = (): string => requireFolder(NO_FOLDER, { error: NO_FOLDER });
const NO_FOLDER = 'Open a folder first';
const NO_TOOL = 'server and tool are required';
