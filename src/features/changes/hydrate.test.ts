/*
 * Runs replies of the model through `maybeHydrateAgentActions` and checks which actions come out:
 * some are dropped, some rewritten, and files that were asked for may be added. Each test goes
 * through `hydrate`, which fills in a finished turn in Agent mode and lets the test override
 * single fields. What comes out depends on the prompt, the mode and which files exist, so the
 * tests vary these and compare either whole actions or, through `told`, only their types and
 * paths.
 */
import { describe, expect, test } from 'vitest';
import { getTargetedMutationScope } from '../prompt/scope.ts';
import type { FileActionRecord } from './actions.ts';
import { type FinishedTurn, maybeHydrateAgentActions } from './hydrate.ts';
import { isMadeUpFile } from './stubs.ts';

const PLAN = 'docs/QAV-PLAN.md';

/**
 * The scope comes from the prompt unless `turn` brings its own, as `turn` is spread last. By
 * default nothing exists, so a test about files that are there has to say so.
 */
function hydrate(prompt: string, actions: FileActionRecord[], turn: Partial<FinishedTurn> = {}) {
  return maybeHydrateAgentActions(actions, {
    prompt,
    scope: getTargetedMutationScope(prompt),
    chat: { history: [], lastPrompt: prompt },
    agentMode: 'legacy',
    isAgentComposer: true,
    isLintFix: false,
    exists: () => false,
    ...turn,
  });
}

const create = (path: string, content = 'real work'): FileActionRecord => ({
  type: 'create_file',
  path,
  content,
});
/**
 * Names its target by `file` where `create` uses `path`; `told` reads either one.
 */
const edit = (file: string): FileActionRecord => ({ type: 'apply_edit', file, old_text: 'a', new_text: 'b' });
const chat = (text: string): FileActionRecord => ({ type: 'chat', text });
const told = (actions: FileActionRecord[]) =>
  actions.map(({ type, path, file }) => `${type} ${path ?? file ?? ''}`);

describe('no made-up file ever takes the place of one that exists', () => {
  const prompts = [
    'In app.js, fix the crash',
    'Fix index.html and app.js',
    'Refactor src/a.js and src/b.js',
    'Create index.html, style.css and app.js',
    'Build a bus booking app with README.md and index.html',
    'build a bus booking app',
    'continue',
  ];
  const replies = [
    [],
    [chat('Done.')],
    [edit('app.js')],
    [create('other.js')],
    [create('index.html', '')],
    [create('index.html', '<h1>Project page</h1> Edit this file to continue building your project.')],
  ];
  // Gives the bare "continue" among the prompts an earlier goal, so that it too could lead to
  // made-up files.
  const chats = [{ history: [{ prompt: 'build a bus booking app' }], lastPrompt: '' }];

  test.each(prompts)('%s', (prompt) => {
    for (const reply of replies) {
      for (const isAgentComposer of [true, false]) {
        // Every path is reported as existing, so any made-up file in the result would stand in for
        // a real one.
        const turn = { isAgentComposer, chat: chats[0]!, exists: () => true };
        expect(hydrate(prompt, reply, turn).filter(isMadeUpFile)).toEqual([]);
      }
    }
  });

  // Here `exists` answers false for everything: the edit in the reply is the only sign that
  // `app.js` is there.
  test('nor of one that the reply edits', () => {
    const actions = hydrate('In app.js, add a menu to index.html and style.css', [edit('app.js')]);
    expect(told(actions)).not.toContain('create_file app.js');
  });
});

describe('in Agent mode', () => {
  test('talk about a named product becomes its plan', () => {
    const actions = hydrate('build a bus booking app', [chat('I will build it.')]);
    expect(told(actions)).toEqual(['chat ', `create_file ${PLAN}`, 'create_file README.md']);
  });

  // All three files are dropped for the plan and the README. With only the text of `index.html`
  // changed to something about the product, the same style sheet and script are kept, and nothing
  // is added.
  test('so do files that would greet any product alike', () => {
    const boilerplate = [
      create('index.html', '<p>Welcome to my awesome project</p>'),
      create('style.css', 'p {}'),
      create('script.js', 'run()'),
    ];
    expect(told(hydrate('build a bus booking app', boilerplate))).toEqual([
      `create_file ${PLAN}`,
      'create_file README.md',
    ]);
    const own = [create('index.html', '<p>Seats to Pune</p>'), ...boilerplate.slice(1)];
    expect(hydrate('build a bus booking app', own)).toEqual(own);
  });

  // The goal is taken from the history, past the "continue" in `lastPrompt`. Once the plan exists,
  // only the README is still made, so a second "continue" does not write over the plan.
  test('"continue" plans for the goal named earlier, once', () => {
    const history = [{ prompt: 'thanks' }, { prompt: 'build a bus booking app' }];
    const turn = { chat: { history, lastPrompt: 'continue' } };
    const [plan, readme] = hydrate('continue', [], turn);
    expect(plan?.content).toContain('Bus ticket booking app');
    expect(readme?.path).toBe('README.md');
    expect(hydrate('continue', [], { ...turn, exists: (path) => path === PLAN }).map((a) => a.path)).toEqual([
      'README.md',
    ]);
  });

  // `schema.sql` was named as well but gets no stub in this mode. The `index.html` from the reply
  // counts as real work, and only the two added files are made up.
  test('pages that were asked for and forgotten get a stub, other files do not', () => {
    const actions = hydrate('Create index.html, style.css, app.js and schema.sql', [create('index.html')]);
    expect(told(actions)).toEqual(['create_file index.html', 'create_file style.css', 'create_file app.js']);
    expect(actions.map(isMadeUpFile)).toEqual([false, true, true]);
  });
});

// If the reply has a question of its own, that stays and the file goes. Where tool mode brings
// only a file, a clarifying chat message takes its place.
test('a vague wish is answered by the model or by a question, never by files', () => {
  expect(hydrate('build an app', [chat('Which one?'), create('a.js')])).toEqual([chat('Which one?')]);
  expect(hydrate('build an app', [create('a.js')], { agentMode: 'tool' })).toMatchObject([
    { type: 'chat', meta: { source: 'vague_build_clarification' } },
  ]);
});

test('a prompt that only runs a command changes nothing', () => {
  const actions = [chat('2 failed'), create('a.js'), { type: 'show_diff', path: 'a.js' }];
  expect(hydrate('run npm test and tell me what you see', actions)).toEqual([chat('2 failed')]);
});

// The blank `c.js` is dropped, and `d.js` and `e.js`, which only the diagnostics name, are not
// made. The first call has just the prompt's wording to go by; the second sets `isLintFix` under a
// prompt that asks for files outright.
test('a lint-fix turn keeps its edits and gains no files from the diagnostics', () => {
  const actions = [edit('a.js'), { type: 'delete_file', path: 'b.js' }, create('c.js', ' ')];
  const prompt =
    'Fix these linter/compiler errors introduced by your last edit:\n\na.js:1:1\nd.js, e.js missing';
  expect(hydrate(prompt, actions)).toEqual(actions.slice(0, 2));
  expect(
    hydrate('Create d.js and e.js', [edit('a.js')], { isLintFix: true, scope: getTargetedMutationScope('') }),
  ).toEqual([edit('a.js')]);
});

// The new content is "real work", with one "a" and one "work" in it, so only one of each pair of
// equal edits can fit. The leading slash goes from the path, and the rewrite happens although
// `exists` answers false.
test('creating a file that should be changed becomes a rewrite, after which only edits stay that fit it', () => {
  const fits = edit('index.html');
  const once = { ...fits, old_text: 'work', new_text: 'play' };
  const actions = [fits, create('/index.html'), fits, once, once];
  expect(hydrate('change the title in index.html', actions)).toEqual([
    {
      ...create('index.html'),
      type: 'write_full_file',
      meta: { coerced_from_create: true, file_existed: true },
    },
    fits,
    once,
  ]);
});

// The mode is recognised in spite of its spaces and capital. `b.js` goes because the prompt does
// not name it, and `c.js`, named but not written, gets no stub.
test("the tool loop's own edits are only held to the scope and to secrets", () => {
  const actions = [create('a.js'), create('b.js'), create('.env')];
  const turn = { agentMode: ' Tool ' };
  expect(hydrate('Create a.js and c.js', actions, turn)).toEqual([create('a.js')]);
});

describe('outside Agent mode', () => {
  const turn = { isAgentComposer: false };
  const stub = '<h1>Project page</h1> Edit this file to continue building your project.';

  // Unlike in Agent mode, a `.sql` file is made here too.
  test('files that were asked for and not written are made, of any kind', () => {
    const actions = hydrate('Create index.html and data.sql', [chat('Sure.')], turn);
    expect(told(actions)).toEqual(['chat ', 'create_file index.html', 'create_file data.sql']);
  });

  // `broken.json` is no valid JSON and disappears, while `data.json` is kept as written instead of
  // getting a stub. The scope is empty on purpose: the names have to come from the prompt itself.
  test('placeholders give way to stubs, and real work beside them stays', () => {
    const real = [create('data.json', '{"a":1}'), edit('app.js')];
    const reply = [create('index.html', stub), create('broken.json', '{'), ...real];
    const actions = hydrate('Create index.html, about.html and data.json for the app', reply, {
      ...turn,
      scope: getTargetedMutationScope(''),
    });
    expect(told(actions)).toEqual([
      'create_file index.html',
      'create_file about.html',
      'create_file data.json',
      'apply_edit app.js',
    ]);
    expect(actions.slice(2)).toEqual(real);
  });

  // The prompt names no file that could replace the placeholder, so even that stays.
  test('with nothing to make, the reply stays as it is', () => {
    expect(
      hydrate('Create a website for tea', [chat('Which?'), create('index.html', stub)], turn),
    ).toHaveLength(2);
  });
});
