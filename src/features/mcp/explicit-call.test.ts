/*
 * Runs a table of prompts through the matcher and compares the whole call it returns: server, tool
 * and arguments. Nothing is shared between rows except the constant tool list.
 */
import { expect, test } from 'vitest';
import { matchExplicitMcpToolRequest } from './explicit-call.ts';

/**
 * The names collide on purpose: "search" begins "search-files", and the dot in "a.b" must not
 * match the "x" of "axb". Only fetch requires an argument, so a bare mention of it gives no call.
 */
const TOOLS = ['qav_demo_echo', 'qav_demo_time', 'search', 'search-files', 'a.b', 'fetch'].map((name) => ({
  server: 's',
  name,
  inputSchema: name === 'fetch' ? { required: ['url'] } : {},
}));

test.each<[string, string | undefined, object?]>([
  ['Call qav_demo_echo with text hello', 'qav_demo_echo', { text: 'hello' }],
  ['call qav_demo_echo, text: two words ', 'qav_demo_echo', { text: 'two words' }],
  ['call qav_demo_echo with text "a, b" and thank you', 'qav_demo_echo', { text: 'a, b' }],
  ['use qav_demo_echo with text x {"text": "y", "n": 1}', 'qav_demo_echo', { text: 'y', n: 1 }],
  ['use qav_demo_echo {"n": 1} with text x', 'qav_demo_echo', { text: 'x', n: 1 }],
  ['call qav_demo_echo {not json}', 'qav_demo_echo'],
  ['please use `qav_demo_time`', 'qav_demo_time'],
  ['what about calling qav_demo_time?', undefined],
  ['Run search-files.', 'search-files'],
  ['run search', 'search'],
  ['run search-engine.js and use searches', undefined],
  ['run a.b', 'a.b'],
  ['run axb', undefined],
  ['use fetch instead of axios', undefined],
  ['use fetch {"url": "https://example.org"}', 'fetch', { url: 'https://example.org' }],
])('%s', (prompt, tool, args = {}) => {
  // An undefined tool passes through the && and so expects no call at all.
  const call = matchExplicitMcpToolRequest(prompt, TOOLS);
  expect(call).toEqual(tool && { server: 's', tool, arguments: args });
});
