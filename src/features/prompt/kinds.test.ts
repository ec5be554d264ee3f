import { describe, expect, test } from 'vitest';
import {
  type ChatContext,
  isAgentTaskPrompt,
  isBuildContinuationPrompt,
  isChatOnlyPrompt,
  isExplicitFileCreationPrompt,
  isQuestionOnlyPrompt,
  isSimpleConversationalPrompt,
  isVagueGreenfieldBuildPrompt,
  promptIsExplicitNewFileScaffold,
  promptNeedsAgentBuildWebResearch,
  promptNeedsLiveWebFacts,
  promptNeedsPackageVersionWebAssist,
  promptWantsSimpleStaticSchoolWebsite,
  promptWantsWebSearch,
  resolveBuildContextPrompt,
} from './kinds.ts';
import {
  isReservedAtMentionToken,
  looksLikeExplicitMcpPrompt,
  promptHasFileAtMention,
  promptHasWebMention,
} from './mentions.ts';

const chatOf = (...prompts: string[]): ChatContext => ({
  history: prompts.map((prompt) => ({ prompt, response: '' })),
  lastPrompt: '',
});
const planned: ChatContext = {
  history: [{ prompt: 'Go', response: 'See docs/qav-plan.md' }],
  lastPrompt: '',
};

/** One rule with the prompts for which it holds and those for which it does not. */
const RULES: [rule: (prompt: string) => boolean, holds: string[], fails: string[]][] = [
  [
    (prompt) => isSimpleConversationalPrompt(prompt),
    [
      'thanks so much man',
      'hello there',
      'Good morning team',
      "What's up?",
      'ok',
      'hey, nice one!',
      'Have a nice day!',
    ],
    [
      '',
      'hi, can you fix the header?',
      `hi ${'a'.repeat(118)}`,
      'good day one two three four five six seven eight nine',
      'thanks one two three four',
      'hey, continue',
    ],
  ],
  [
    (prompt) => isQuestionOnlyPrompt(prompt),
    ['What is a closure?', "Don't modify any files, what does this function do?", 'why not'],
    [
      'What should I change in app.py?',
      'Can you fix the header?',
      `${'a'.repeat(220)}?`,
      'hello?',
      'a closure',
    ],
  ],
  [
    (prompt) => isAgentTaskPrompt(prompt),
    ['deploy the site code', 'update the heading text', 'phase 3'],
    [
      'deploy the site',
      'build an app',
      'What is a file?',
      'run the tests',
      'Do not edit files, add a summary',
    ],
  ],
  [
    (prompt) => isBuildContinuationPrompt(prompt),
    ['continue', 'phase 3', 'phase2', 'start coding'],
    ['yes', 'ok please', 'discontinued', 'phases'],
  ],
  [
    (prompt) => isBuildContinuationPrompt(prompt, planned),
    ['yes', 'ok please', 'Go  ahead!', 'sure.'],
    ['yes, but why', 'hello'],
  ],
  [
    isVagueGreenfieldBuildPrompt,
    ['build an app', 'Make something'],
    [
      'build an app with login',
      'build a food delivery app',
      'build app main.go',
      'make one two three four five six seven app',
    ],
  ],
  [
    promptIsExplicitNewFileScaffold,
    [
      'create 3 new files: a.py, b.py, README.md',
      'new files only',
      'Add one. Do not modify any existing files',
      'Make\n  1) a helper',
    ],
    ['create new files', '1) one', 'Do not modify any existing file'],
  ],
  [
    promptNeedsAgentBuildWebResearch,
    ['Build a food delivery app', 'a clone of that shop', 'something like this site'],
    [
      'build an app',
      'create 3 new files for an app',
      'build an ESP32 dashboard',
      'make a simple school website using html css javascript',
      `make ${'x'.repeat(121)} app`,
      'make this\nan app with login',
    ],
  ],
  [
    promptWantsSimpleStaticSchoolWebsite,
    ['make a simple school website using html css javascript'],
    ['a simple react site in html, css and js', 'a site in html, css and js', 'a simple site in html'],
  ],
  [
    (prompt) => isExplicitFileCreationPrompt(prompt),
    ['Create utils.py', 'continue', 'Build a food delivery app', 'add a homepage'],
    ['build an app', 'thanks', 'Update utils.py, add a header', 'Explain utils.py'],
  ],
  [
    promptNeedsPackageVersionWebAssist,
    ['npm ERR! code', 'peer dependency', 'the package version is wrong', 'Cannot find module x'],
    ['', 'the version', 'it is broken', 'cannot  find module'],
  ],
  [
    promptNeedsLiveWebFacts,
    ['what is the latest stable version', 'which release is out now', 'ERESOLVE ... could not resolve'],
    ['write down the latest version', 'the latest\nversion', 'the latest news'],
  ],
  [promptHasWebMention, ['@web', 'look (@Web) up', '@web, please'], ['@website', '@web_search', 'mail@web']],
  [promptWantsWebSearch, ['@web hi', 'the newest release?', 'Build a chat app'], ['hi', 'Fix a.py']],
  [isReservedAtMentionToken, ['Docs/', 'symbol:render', ' web '], ['website', 'src/app.py', '']],
  [promptHasFileAtMention, ['see @src/app.py', 'me@example.com'], ['@web and @Docs/', '@symbol:Foo', '@']],
  [
    looksLikeExplicitMcpPrompt,
    ['use git with mcp', 'please call qav_demo_echo', 'CALL_MCP_TOOL'],
    ['mcp settings', 'use git'],
  ],
];

describe.each(RULES)('%s', (rule, holds, fails) => {
  test.each(holds)('holds for %j', (prompt) => expect(rule(prompt)).toBe(true));
  test.each(fails)('fails for %j', (prompt) => expect(rule(prompt)).toBe(false));
});

test('"ok" is small talk until a build was planned', () => {
  expect(isChatOnlyPrompt('ok', chatOf('What is a closure?'))).toBe(true);
  expect(isChatOnlyPrompt('ok', planned)).toBe(false);
  expect(isAgentTaskPrompt('ok', planned)).toBe(true);
});

test('only the eight newest turns tell what a "yes" means', () => {
  const later = Array.from({ length: 8 }, () => 'What is a closure?');
  expect(isBuildContinuationPrompt('yes', chatOf(...later.slice(1), 'the build plan'))).toBe(true);
  expect(isBuildContinuationPrompt('yes', chatOf(...later, 'the build plan'))).toBe(false);
  expect(isBuildContinuationPrompt('yes', { history: [], lastPrompt: 'the build plan' })).toBe(true);
});

describe('the prompt to build from', () => {
  test('is the prompt itself when it names its product', () => {
    expect(resolveBuildContextPrompt(' Build a chat app ', chatOf('Create a.py'))).toBe('Build a chat app');
  });

  test('is the newest goal of the chat with the follow-up', () => {
    const chat = chatOf(
      'continue',
      'thanks',
      ' ',
      'What is a closure?',
      'Build a bus booking app',
      'Create a.py',
    );
    expect(resolveBuildContextPrompt('phase 2', chat)).toBe(
      'Build a bus booking app\n\nUser follow-up: phase 2',
    );
    expect(resolveBuildContextPrompt('', chat)).toBe(
      'Build a bus booking app\n\nUser follow-up: Continue the next build phase and create the files now.',
    );
  });

  test('is a fixed instruction when the chat names no goal', () => {
    const instruction =
      'Continue the active QAV build: implement the next incomplete phase with real project files now.';
    expect(resolveBuildContextPrompt('', chatOf())).toBe(instruction);
    expect(resolveBuildContextPrompt('continue', chatOf('hi'))).toBe(
      `continue\n\n${instruction} Do not ask which phase — start coding.`,
    );
  });
});
