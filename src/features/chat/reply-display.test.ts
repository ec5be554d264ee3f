/*
 * Pins the exact texts that stand in the chat for a reply, a plan, small talk, a list of actions
 * and a prompt on which nothing was applied. `buildReplyDisplay` leaves at the first rule that
 * fits, so several cases pass actions or pictures that an earlier rule must ignore. Blank lines
 * and the `FILE_ACTION` tokens are compared as well as the words.
 */
import { describe, expect, test } from 'vitest';
import {
  buildFactualActionsFallback,
  buildNoFileAppliedHonestMessage,
  buildReplyDisplay,
  formatActionPayloadFromPlan,
  pickGreetingReply,
  resolveSimpleChatResponseText,
  textClaimsFileWasCreated,
} from './reply-display.ts';

/**
 * One names its file by `path` and the other by `file`, so both spellings are exercised.
 */
const created = { type: 'create_file', path: 'a.py', content: 'x' };
const edited = { type: 'apply_edit', file: 'b.py', new_text: 'x', old_text: 'y' };
const CREATED = '[[FILE_ACTION: CREATE | a.py | +1 -0]]';
const EDITED = '[[FILE_ACTION: MODIFY | b.py | +1 -1]]';
/**
 * Both changes come along unless a test passes its own list, so a reply shown without tokens has
 * really left them out.
 */
const display = (
  promptText: string,
  rawText: string,
  actions = [created, edited],
  hasAttachedImages = false,
) => buildReplyDisplay({ promptText, rawText, actions, hasAttachedImages });

describe('a reply', () => {
  test('shows its own words and the files that changed', () => {
    // Three or more line breaks shrink to two, which leaves one blank line.
    expect(display('Fix b.py', 'Fixed.\n\n\n\nReally.')).toBe(`Fixed.\n\nReally.\n\n${CREATED}\n${EDITED}`);
  });

  test('without words shows the facts', () => {
    expect(display('Fix b.py', '{"actions": []}')).toBe(
      `Created a.py. Updated b.py.\n\n${CREATED}\n${EDITED}`,
    );
  });

  test('that names its files already stays as it is', () => {
    // A marker in the text returns it before the actions and pictures are looked at, so `a.py` is
    // not added.
    expect(display('Fix b.py', `Done\n${EDITED}`, [created], true)).toBe(`Done\n${EDITED}`);
  });

  test('with its thoughts stays as it is', () => {
    // Two changes are present here, yet a closed thought returns the text before any token is
    // appended.
    expect(display('Fix b.py', '<Thought>Hm</thought>Done')).toBe('<Thought>Hm</thought>Done');
  });

  test('to pictures is words or nothing', () => {
    expect(display('Fix b.py', 'A cat', [], true)).toBe('A cat');
    expect(display('Fix b.py', '{"a": 1}', [], true)).toBe('');
  });

  test('to small talk is never empty, and hides no change', () => {
    expect(display('good morning', '', [])).toBe('Good morning — what should we work on?');
    // The greeting is chosen only when the list of changes is empty; with one, a bare "yes" goes
    // on to the facts.
    expect(display('yes', '', [created])).toBe(`Created a.py.\n\n${CREATED}`);
  });
});

test('a plan is shown as its files', () => {
  const plan = { files_to_create: ['a.py'], files_to_modify: ['b.py'] };
  const tokens = '[[FILE_ACTION: CREATE | a.py | +0 -0]]\n\n[[FILE_ACTION: MODIFY | b.py | +0 -0]]';
  // The counts are zero because the plan holds only names. The opening sentence comes from the
  // actions where there are some, while the tokens still come from the plan.
  expect(formatActionPayloadFromPlan(plan, [])).toBe(`2 file changes proposed.\n\n${tokens}`);
  expect(formatActionPayloadFromPlan(plan, [created])).toBe(`Created a.py.\n\n${tokens}`);
  expect(formatActionPayloadFromPlan({ env_updates: [] }, [created])).toBe('');
});

test.each([
  ['hi', 'Hi there', 'Hi there'],
  ['Thank you', '{"a": 1}', 'Anytime — what next?'],
  ['good evening', `x ${CREATED}`, 'Good evening — what should we work on?'],
  ['hi', "Hello!  I'm  QAV Agent.", 'Hey — what are we working on?'],
])('the answer to %j when the model says %j', (prompt, modelText, reply) => {
  // The model's words stand unless they are JSON, hold a marker or only introduce it. Runs of
  // spaces and letter case are evened out before that last check, and "hi" has no greeting of its
  // own, so it gets the general one.
  expect(pickGreetingReply(prompt, modelText)).toBe(reply);
});

test('a chat turn shows the reply, else the text of its actions', () => {
  expect(resolveSimpleChatResponseText('hi', 'Two', 'One')).toBe('One');
  // The reply is tried first, but this opening disqualifies it, so the text of the actions is
  // next.
  expect(resolveSimpleChatResponseText('hi', 'Two', 'Prepared proposed changes for a.py')).toBe('Two');
  expect(resolveSimpleChatResponseText('thanks', ' ', '{')).toBe('Anytime — what next?');
  expect(resolveSimpleChatResponseText('What is a closure?', '', '')).toMatch(/^I could not answer/);
});

describe('the facts', () => {
  const create = (path: string) => ({ type: 'create_file', path });

  test('name each path once for a deed, five at most', () => {
    // Seven paths become six because `A` repeats `a`; five are listed and the sixth is only hinted
    // at by the ellipsis.
    expect(buildFactualActionsFallback(['a', 'A', 'b', 'c', 'd', 'e', 'f'].map(create))).toBe(
      'Created 6 files: a, b, c, d, e….',
    );
    // The sentences follow the fixed order of deeds, not that of the actions, and one path may
    // appear under two deeds.
    expect(
      buildFactualActionsFallback([{ type: 'apply_edit', file: 'a' }, create('a'), { type: 'chat' }]),
    ).toBe('Created a. Updated a.');
  });

  test('tell a file that was there from a new one', () => {
    const actions = [
      { ...create('a'), file_existed: true },
      { ...create('b'), meta: { fileExisted: true } },
    ];
    expect(buildFactualActionsFallback(actions)).toBe('Updated 2 files: a, b.');
  });
});

test.each([
  ['Fix a.py, b.py, c.py and d.py', 'workspace (a.py, b.py, c.py…). The model'],
  ['Fix it', 'workspace. The model'],
  ['Add the key to .env', 'Edit `.env` manually'],
  ['Fill only .env', 'Edit `.env` manually'],
])('when nothing was applied for %j, the notice says so', (prompt, text) => {
  // Four files are named in the first prompt, but the hint lists three and an ellipsis.
  expect(buildNoFileAppliedHonestMessage(prompt)).toContain(text);
});

test.each([
  ["I've created `app.py`", true],
  ['Created the app with care', false],
  ['Created app with care', true],
  ['I created main.\nThen more', true],
  ['The code was written to it, as written app.py', true],
  ['Created the new module in src/app.py', true],
  ['creating the page index.html now', true],
  ['I updated everything', true],
  ['Updated .env', true],
  ['Applied 2 file changes', true],
  ['Taken from the generated code', true],
  ['Created the file.', false],
  ['I updated it.', false],
  ['You could write app.py', false],
  ['', false],
])('%j claims a written file: %j', (text, claims) => {
  // A bare word counts after "created" only if "with" or the end of the line follows it directly,
  // hence the two "with care" cases. After "updated" a word of three letters is enough, so
  // "everything" claims a file and "it" does not.
  expect(textClaimsFileWasCreated(text)).toBe(claims);
});
