/*
 * Runs the demo server as a child process, hands it all its input at once and compares its exit
 * status and printed lines with what is expected. Eleven lines go in and seven answers come out:
 * the notification, the plain text, the array and the request without an id get none. spawnSync
 * returns only once the child has ended, so a server that outlived its input would hang the test.
 */
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';

const SERVER = join(import.meta.dirname, '../../../mcp/qav-demo-server.js');

test('the demo server answers what it knows, passes over the rest and ends with its input', () => {
  // Without params, JSON.stringify drops the key, so call 5 names no tool at all.
  const call = (id: number, params?: object) => JSON.stringify({ id, method: 'tools/call', params });
  const { stdout, status } = spawnSync(process.execPath, [SERVER], {
    encoding: 'utf8',
    input: [
      '{"id":1,"method":"initialize","params":{"protocolVersion":"2099-01-01"}}\r',
      '{"method":"notifications/initialized"}',
      'plain text',
      '[1]',
      call(2, { name: 'qav_demo_echo' }),
      call(3, { name: ' qav_demo_time ' }),
      call(4, { name: 'toString' }),
      call(5),
      '{"id":6,"method":"resources/list"}',
      '{"method":"resources/list"}',
      '{"id":7,"method":"ping"}',
    ].join('\n'),
  });
  const result = (text: unknown, isError = false) => ({ content: [{ type: 'text', text }], isError });
  expect(status).toBe(0);
  // A stray line that is not JSON makes the parse throw, and the order of answers counts. The last
  // request has no line break behind it, so answer 7 also proves that an unended line is read.
  expect(
    stdout
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line)),
  ).toEqual([
    {
      jsonrpc: '2.0',
      id: 1,
      result: {
        protocolVersion: '2024-11-05',
        capabilities: { tools: {} },
        serverInfo: { name: 'qav-demo-mcp', version: '1.0.0' },
      },
    },
    { jsonrpc: '2.0', id: 2, result: result('QAV MCP echo: ') },
    {
      jsonrpc: '2.0',
      id: 3,
      result: result(expect.stringMatching(/^QAV MCP server time: [\d-]+T[\d:]+\.\d{3}Z$/)),
    },
    { jsonrpc: '2.0', id: 4, result: result('Unknown tool: toString', true) },
    { jsonrpc: '2.0', id: 5, result: result('Unknown tool: ', true) },
    { jsonrpc: '2.0', id: 6, error: { code: -32601, message: 'Method not found: resources/list' } },
    { jsonrpc: '2.0', id: 7, result: {} },
  ]);
});
