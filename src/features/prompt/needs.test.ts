/*
 * Holds three yes-or-no rules against one table of prompts that must pass and near misses that
 * must not.
 */
import { expect, test } from 'vitest';
import { isVagueBuild, promptNeedsAgentBuildWebResearch, promptWantsWebSearch } from './needs.ts';

/** One rule with the prompts for which it holds and those for which it does not. */
const RULES: [rule: (prompt: string) => boolean, holds: string[], fails: string[]][] = [
  [
    isVagueBuild,
    ['build an app', 'Make something', 'can you create a nice website for me?', 'pls make me an app!!'],
    ['build an app with login', 'make the website responsive', 'create app.py', 'build a food app', 'an app'],
  ],
  [
    promptNeedsAgentBuildWebResearch,
    ['Build a food delivery app', 'a clone of that shop', 'something like this site'],
    [
      'build an app',
      'make the website faster',
      'create 3 new files for an app',
      'build an ESP32 dashboard',
      'make a simple school website using html css javascript',
    ],
  ],
  [
    promptWantsWebSearch,
    ['@web hi', 'what is the latest stable version', 'npm ERR! code', 'the package version is wrong'],
    ['hi', 'Fix a.py', 'write down the latest version', 'the latest news'],
  ],
];

test.each(RULES)('%s', (rule, holds, fails) => {
  // What is left after the filter are the prompts that the rule wrongly turns down.
  expect(holds.filter((prompt) => !rule(prompt))).toEqual([]);
  // "build an ESP32 dashboard" has a building verb and a product noun, yet fails because devices
  // are ruled out before products are looked for. "write down the latest version" fails because
  // "write" counts as an edit verb.
  expect(fails.filter(rule)).toEqual([]);
});
