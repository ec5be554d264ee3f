/** What follows a turn by itself: mending what it has broken, and the check that the person wants. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { AFTER_COMMAND, type Answer, asksToRun, final, stream, TURN } from '../../../dev/platform/answers.ts';
import { ask, button, openWithPlatform, says } from '../../../test/workbench.ts';

const BROKEN = 'const a = ;\n';
const SOUND = 'const a = 1;\n';

let folder: string;
let projects = 0;

const { app, platform } = await openWithPlatform();
beforeEach(async () => {
  platform.reset();
  folder = await app.openProject(`follow${++projects}`, { 'old.js': BROKEN });
  if (projects === 1) await button('Toggle AI panel').click();
});

const read = (path: string) => readFileSync(join(folder, path), 'utf8');
const answer = (...last: Parameters<typeof final>): Answer => stream(final(...last));
const write = (path: string, content: string) => ({ type: 'write_full_file', path, content });
const prompts = () => platform.requests(TURN).map(({ body }) => (body as { message: string }).message);
/** Longer than it takes for a follow-up to begin. */
const aWhile = () => new Promise((resolve) => setTimeout(resolve, 1500));

test('the agent mends what it has broken, within what the person allows', async () => {
  platform.script(
    TURN,
    answer('All right.'),
    answer('Here it is.', { type: 'create_file', path: 'main.js', content: BROKEN }),
    answer('Mended.', write('main.js', SOUND), write('other.js', SOUND)),
  );
  await ask("other.js is Ann's, don't touch it");
  await says('All right.');
  await ask('create a script that says hello');
  await says('1 error in what the agent wrote: it corrects that (1 of 2)…');
  await says(/^Changed 1 file · 1 file to review/);
  await says("you wrote “don't touch it”");
  expect(read('main.js')).toBe(SOUND);
  expect(prompts()[2]).toMatch(
    /^Fix these linter\/compiler errors introduced by your last edit:\n\nmain\.js:1:1\nSyntaxError: /,
  );
  expect(platform.requests(TURN)[2]!.body).toMatchObject({
    context: { lint_diagnostics: [{ path: 'main.js', severity: 'error' }] },
    history: [{}, {}, { role: 'user', text: 'create a script that says hello' }, { role: 'model' }],
  });
  await aWhile();
  expect(prompts()).toHaveLength(3);
});

test('it tries twice, and then says what is left', async () => {
  platform.script(
    TURN,
    answer('Here it is.', { type: 'create_file', path: 'main.js', content: BROKEN }),
    answer('Mended.', write('main.js', 'const b = ;\n')),
    answer('Mended now.', write('main.js', 'const c = ;\n')),
  );
  await ask('create main.js and verify it');
  await says('Changed 1 file · no commands run · 1 error left');
  expect(prompts()).toHaveLength(3);
});

test('it says what is left also when it changes nothing', async () => {
  platform.script(
    TURN,
    answer('Here it is.', { type: 'create_file', path: 'main.js', content: BROKEN }),
    answer('I see no error.'),
  );
  await ask('create main.js');
  await says('No file changes · no commands run · 1 error left');
  expect(prompts()).toHaveLength(2);
});

test('what was wrong before is none of its business', async () => {
  const edit = { type: 'apply_edit', file: 'old.js', original_snippet: 'const a', new_snippet: 'let a' };
  platform.script(TURN, answer('Done.', edit));
  const { changeSettings } = await import('../preferences/page/settings.ts');
  changeSettings({ aiAutoApplyActions: true });
  await ask('use let in old.js');
  await says('Changed 1 file · no commands run');
  changeSettings({ aiAutoApplyActions: false });
  await aWhile();
  expect(read('old.js')).toBe('let a = ;\n');
  expect(prompts()).toHaveLength(1);
});

test('a check that the person wants runs once, and changes no file', async () => {
  const create = { type: 'create_file', path: 'main.js', content: SOUND };
  platform.script(TURN, answer('Here it is.', create), stream(...asksToRun('node --check main.js')));
  platform.script(AFTER_COMMAND, answer('It ended with 0.', write('main.js', BROKEN)));
  await ask('create main.js, then verify it');
  await says('You asked for a check, and none has run yet');
  await button('OK').click();
  await says('No direct edits · node --check main.js passed · main.js left alone: this turn only checks');
  expect(prompts()[1]).toContain('Prefer one of:\n- node --check main.js\nDo not edit files.');
  await aWhile();
  expect(read('main.js')).toBe(SOUND);
  expect(prompts()).toHaveLength(2);
});

test('a prompt of the person comes first, and Stop ends what would follow', async () => {
  const create = { type: 'create_file', path: 'main.js', content: BROKEN };
  platform.script(
    TURN,
    answer('Here it is.', create),
    stream({ pause: 1200 }, { type: 'final', response_text: 'Hi.' }),
  );
  await ask('create main.js');
  await says('Here it is.');
  await ask('hello');
  await says('Hi.');
  expect(prompts()).toEqual(['create main.js', 'hello']);

  platform.script(TURN, answer('Another.', { ...create, path: 'more.js' }), stream({ end: 'silent' }));
  await ask('create more.js');
  await says('1 error in what the agent wrote: it corrects that (1 of 2)…');
  await expect.poll(() => platform.requests(TURN)).toHaveLength(4);
  await button('Stop agent').click();
  await aWhile();
  expect(prompts()).toHaveLength(4);
  expect(read('more.js')).toBe(BROKEN);
});

test('nothing follows when the host has gone', async () => {
  platform.script(TURN, answer('Here it is.', { type: 'create_file', path: 'main.js', content: BROKEN }));
  await ask('create main.js');
  await says('Here it is.');
  await app.close();
  // A failure that nobody hears would fail this test.
  await aWhile();
});
