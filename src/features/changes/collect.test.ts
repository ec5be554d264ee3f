/*
 * Checks which file changes are taken from a reply, and which of those may be written without
 * asking. Both halves share the small builders for actions and a make-believe project in which
 * whatever starts with "old" exists. The first half sends replies through the collector with one
 * open file, to see which source wins and what is repaired. The second passes actions straight to
 * the decision, so its results do not depend on the collector.
 */
import { describe, expect, it } from 'vitest';
import { getTargetedMutationScope } from '../prompt/scope.ts';
import type { FileActionRecord } from './actions.ts';
import { shouldAutoApplyAgentMutations } from './auto-apply.ts';
import { collectActionableAiActions, type LatestReply } from './collect.ts';

/**
 * Has to stay above the 20 characters that a new file needs to be written unasked; it has 37.
 */
const LONG = 'a body of more than twenty characters';
const create = (path: string, content = LONG): FileActionRecord => ({ type: 'create_file', path, content });
/**
 * The default text to replace is fine where only the path or type counts; cases about repair pass
 * their own.
 */
const edit = (file: string, old_text = 'a'): FileActionRecord => ({
  type: 'apply_edit',
  file,
  old_text,
  new_text: 'b',
});
const exists = (path: string) => path.startsWith('old');

/**
 * A case gives just the parts of a reply it is about; the rest is empty. The only open file holds
 * "color: red", so an edit that looks for "red" fits and one that looks for "blue" does not.
 */
function collect(prompt: string, reply: Partial<LatestReply>, mode: 'agent' | 'ask' = 'agent') {
  return collectActionableAiActions(
    { actions: [], text: '', inferred: null, ...reply },
    {
      prompt,
      scope: getTargetedMutationScope(prompt),
      chat: { history: [], lastPrompt: prompt },
      agentMode: 'legacy',
      isAgentComposer: true,
      isLintFix: false,
      exists,
    },
    { mode },
    { workspace: '/w', textOf: (path) => (path === '/w/old.css' ? 'color: red' : undefined) },
  );
}

/**
 * Fits the open file, so it can take the place of an edit that does not.
 */
const INFERRED = { ...edit('old.css', 'red'), meta: { inferred: true } };
/**
 * The line that looks like a secret must arrive in the action unmasked, or the mask would end up
 * in the file.
 */
const BLOCK = '### notes/new.md\n```\npassword = "hunter22"\n```\n';

describe('the changes of a reply that are to be applied', () => {
  it.each<[string, Partial<LatestReply>, FileActionRecord[]]>([
    [
      'are those it carries',
      { actions: [edit('x.css'), { type: 'show_diff' }], text: BLOCK },
      [edit('x.css')],
    ],
    ['leave out files without text', { actions: [create('x.css', ' ')] }, []],
    [
      'else come from its text',
      { text: BLOCK, inferred: INFERRED },
      [{ ...create('notes/new.md', 'password = "hunter22"\n'), meta: { source: 'reply_file_block' } }],
    ],
    ['else from the prompt', { inferred: INFERRED }, [INFERRED]],
    [
      'are mended where they do not fit the open file',
      { actions: [edit('old.css', 'blue'), edit('old.css', 'red')], inferred: INFERRED },
      [
        { ...INFERRED, meta: { inferred: true, reason: 'repaired_model_edit_error' } },
        edit('old.css', 'red'),
      ],
    ],
  ])('%s', (_name, reply, expected) => expect(collect('tidy the colours', reply)).toEqual(expected));

  // The first prompt is stopped by the mode, the second in Agent mode by its own words: it asks
  // for a command to be run and its output told.
  it('are none when the turn may change nothing', () => {
    expect(collect('tidy up', { actions: [edit('x.css')] }, 'ask')).toEqual([]);
    expect(collect('run npm test and tell me what you see', { actions: [edit('x.css')] })).toEqual([]);
  });
});

describe('changes are written without a review', () => {
  // A file found in the text has to pass a stricter check on its path, which comes before the
  // setting: a doubtful one waits even with auto-apply on.
  const block = (path: string) => ({ ...create(path), meta: { source: 'reply_file_block' } });
  // One body above the limit is enough for a whole set of new files, which is why the empty "b.js"
  // goes along with "a.js".
  it.each<
    [string, boolean, FileActionRecord[], { prompt?: string; autoApply?: boolean; mode?: 'agent' | 'debug' }]
  >([
    ['for new files', true, [create('a.js'), create('b.js', '')], {}],
    ['for a new file of a few characters', false, [create('a.js', 'x')], {}],
    ['for a new file and one that exists', false, [create('a.js'), create('old.js')], {}],
    ['for a rewrite of a file that exists', false, [{ ...create('old.js'), type: 'write_full_file' }], {}],
    ['for an edit', false, [edit('old.js')], {}],
    ['for an edit when the settings say so', true, [edit('old.js')], { autoApply: true }],
    ['for the only file that the prompt names', true, [edit('old.js')], { prompt: 'edit only old.js' }],
    ['in Debug mode', false, [create('a.js')], { mode: 'debug', autoApply: true }],
    ['for a file in the text of the reply', true, [block('src/a.js')], {}],
    ['for such a file that exists', false, [block('old.js')], { autoApply: true }],
    ['for a heading that is no file name', false, [block('Change your app.js')], { autoApply: true }],
  ])('%s: %s', (_name, expected, actions, { prompt = 'improve it', autoApply = false, mode = 'agent' }) => {
    // Auto-apply is off unless a case turns it on, so a true result otherwise comes from the
    // actions or the prompt.
    const turn = { gate: { mode }, prompt, actions, exists, autoApply };
    expect(shouldAutoApplyAgentMutations(turn)).toBe(expected);
  });
});
