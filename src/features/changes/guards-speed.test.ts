import { expect, test } from 'vitest';
import { isQuick, repeated } from '../../../test/quick.ts';
import { gateVerificationSuccessClaims } from '../chat/claims.ts';
import { isVerificationCommand } from '../chat/evidence.ts';
import * as display from '../chat/reply-display.ts';
import * as kinds from '../prompt/kinds.ts';
import * as mentions from '../prompt/mentions.ts';
import * as promptPaths from '../prompt/named-files.ts';
import * as scope from '../prompt/scope.ts';
import { pathFromMutationActivityMessage } from './mutation-talk.ts';
import * as markup from './reply-markup.ts';

const distinct = (line: (n: number) => string) =>
  Array.from({ length: 100_000 / line(0).length }, (_, n) => line(n)).join('');

const PROMPTS: Record<string, string> = {
  ...Object.fromEntries(
    [
      ...[
        'create ',
        'update ',
        'only ',
        'fix only ',
        'read ',
        'do not ',
        'no ',
        'and ',
        'run ',
        'phase ',
        'so a ',
      ],
      ...[
        '.env ',
        '.env',
        'read .env ',
        'a.py ',
        'only a.py, ',
        'a/',
        'a.',
        '.',
        '1.',
        '1',
        ':1',
        ' ',
        '\n',
        '"',
        'x',
      ],
      ...['at x (', 'error ', 'node.js ', 'do not edit the '],
      ...['```', '```json {', '{', '{"actions":[', '"type":"chat","text":"', '{"a":', '\\"'],
      ...['[log: ', '[log:', '[[group:', '[[group:a|', '[[step:1|', '[[step:1|a|', ']]', '<thought>'],
      ...['[[FILE_ACTION: CREATE |', '[[FILE_ACTION: CREATE | a | ', '[[FILE_ACTION: x]] I fixed it.'],
      ...['fixed ', 'tests ', 'not all of the ', 'ensured that the ', 'I fixed the file. ', 'fixed.it'],
      ...['\n ', '`', ';', ' | ', 'tell me what happens and '],
    ].map((unit) => [unit, repeated(unit)]),
  ),
  'steps that never end': `{]]${repeated('[[step:1|a|')}`,
  'blanks in a file action': `[[FILE_ACTION: CREATE |a${repeated(' ')}`,
  'blanks in a log line': `[log:${repeated(' ')}`,
  'blanks behind a word': `do${repeated(' ')}x`,
  'a pasted list of files': `Fix this: ${distinct((n) => `src/file${n}.py failed\n`)}`,
  'many files to create': distinct(
    (n) => `create src/features/orders/page/file${n}.py, and fix nothing of what is there already\n`,
  ),
};

const RULES: Record<string, (prompt: string) => unknown> = {
  extractExplicitFilePathsFromText: promptPaths.extractExplicitFilePathsFromText,
  extractOnlyMutationTargetPaths: promptPaths.extractOnlyMutationTargetPaths,
  promptExplicitlyMutatesEnv: promptPaths.promptExplicitlyMutatesEnv,
  isPlausibleExplicitFilePath: promptPaths.isPlausibleExplicitFilePath,
  getTargetedMutationScope: scope.getTargetedMutationScope,
  promptAsksForVerification: scope.promptAsksForVerification,
  promptModifiesNamedFiles: (prompt) =>
    scope.promptModifiesNamedFiles(prompt, promptPaths.extractExplicitFilePathsFromText(prompt)),
  isChatOnlyPrompt: (prompt) => kinds.isChatOnlyPrompt(prompt),
  isAgentTaskPrompt: (prompt) => kinds.isAgentTaskPrompt(prompt),
  isExplicitFileCreationPrompt: (prompt) => kinds.isExplicitFileCreationPrompt(prompt),
  promptWantsWebSearch: kinds.promptWantsWebSearch,
  promptWantsSimpleStaticSchoolWebsite: kinds.promptWantsSimpleStaticSchoolWebsite,
  recentChatHasActiveBuildContext: (lastPrompt) =>
    kinds.recentChatHasActiveBuildContext({ history: [], lastPrompt }),
  resolveBuildContextPrompt: (prompt) =>
    kinds.resolveBuildContextPrompt('continue', { history: [{ prompt }], lastPrompt: prompt }),
  promptHasFileAtMention: mentions.promptHasFileAtMention,
  looksLikeExplicitMcpPrompt: mentions.looksLikeExplicitMcpPrompt,
  humanizeProtocolChatText: (text) => markup.humanizeProtocolChatText(text),
  extractJsonPlan: markup.extractJsonPlan,
  migrateLegacyMarkup: markup.migrateLegacyMarkup,
  FILE_ACTION_RE: (text) => text.replace(markup.FILE_ACTION_RE, ''),
  buildReplyDisplay: (rawText) =>
    display.buildReplyDisplay({ promptText: rawText, rawText, actions: [], hasAttachedImages: false }),
  buildNoFileAppliedHonestMessage: display.buildNoFileAppliedHonestMessage,
  textClaimsFileWasCreated: display.textClaimsFileWasCreated,
  gateVerificationSuccessClaims: (text) => gateVerificationSuccessClaims(text),
  isVerificationCommand,
  pathFromMutationActivityMessage,
  formatLintDiagnosticPreviewLine: (message) => scope.formatLintDiagnosticPreviewLine({ message }),
};

test.each(Object.entries(RULES))('%s is quick on any long prompt', (_, rule) => {
  const slow = Object.entries(PROMPTS).filter(([, prompt]) => !isQuick(() => rule(prompt)));
  expect(slow.map(([name]) => name)).toEqual([]);
});
