/*
 * Drives runs, tasks and packages from the page's modules, with real programs started by a host in
 * the same process. `open` writes a small project, opens a window on it and returns the modules,
 * which a test then uses as the person would: open a document, change it, start it, read output
 * and badge. What a process does comes later than the call that started it, so such results are
 * polled, while what a call has settled itself is checked at once. The tests share one page server
 * but have a host and a folder each. Bash, Node, Python and a C compiler have to be there.
 */
import { rename, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';
import { startPageServer } from '../../../bridge/host/server.ts';

const server = await startPageServer('', '');
afterAll(server.close);

/**
 * `files` maps paths to texts; they are put under "w", which becomes the open folder. The host's
 * home is one level above it.
 */
async function open(files: Record<string, string>) {
  const named = Object.entries(files).map(([name, text]) => [`w/${name}`, text]);
  const host = await openHost({ files: Object.fromEntries(named), server });
  const folder = join(host.home.folder, 'w');
  // What is spread shares one object, so of two exports with the same name the later would win.
  // Modules such as run.ts and package.ts, which both have an `output`, are therefore kept under
  // names of their own.
  const page = await host.openWindow(async () => ({
    ...(await import('../../workspace/page/folder.ts')),
    ...(await import('../../status/page/status.ts')),
    documents: await import('../../editor/page/documents.ts'),
    run: await import('./run.ts'),
    ...(await import('./install.tsx')),
    ...(await import('../../workbench/page/commands.ts')),
    packs: await import('./package.ts'),
    tasks: await import('./tasks.ts'),
    sessions: await import('./sessions.ts'),
    preview: await import('../../preview/page/preview.ts'),
    markdown: await import('../../markdown/page/mode.ts'),
    panel: await import('../../workbench/page/panel.ts'),
    ...(await import('../../workbench/page/places.ts')),
    ...(await import('../../context/page/sources.ts')),
  }));
  // The host opens the folder first; then the page takes it over.
  await page.desktopIDE.openWorkspace({ folderPath: folder });
  await page.adoptFolder(folder);
  return { ...page, folder };
}

test('runs the file in the editor as it stands there, with the modules typed beside it', async () => {
  // The texts on disk differ from those typed below: "exit 9" or "old" in the result would mean
  // that the disk's version ran.
  const { run, documents, folder, statusText } = await open({
    'main.sh': 'exit 9',
    'more.sh': 'echo old',
  });
  const more = await documents.openFileByPath(join(folder, 'more.sh'));
  more!.replace('echo "new $1"');
  const main = await documents.openFileByPath(join(folder, 'main.sh'));
  main!.replace('printf "\\033[31m"; bash more.sh "$1"; read -p "Sure? "; exit 4');
  // The spaces around the argument are there to be trimmed: the heading below ends in "main.sh
  // one".
  run.config.edit({ args: ' one ' });

  await run.runCurrentFileNow();
  await expect.poll(() => run.output.text()).toContain('Sure?');
  expect(run.badge.value).toEqual({ tone: 'info', label: 'Running…' });
  // Nothing was changed since the start, so this second one is refused and the waiting program
  // lives on.
  await run.runCurrentFileNow();
  expect(statusText.value).toBe('A run is already active — Stop it first');

  run.output.type('yes\r');
  await expect.poll(() => run.badge.value.label).toBe('Exited 4');
  // The whole text, to show that the colour code from `printf` is not in it and that the typed
  // "yes" is, as the terminal echoes it.
  expect(run.output.text()).toBe(
    `[run] bash ${folder}/main.sh one\nnew one\nSure? yes\n\n[process exited: 4]\n`,
  );
  expect(run.lastRunExitCode.value).toBe(4);
  // The file was merely followed, not picked, so starting it saves no configuration.
  expect(run.config.all.value).toEqual([]);
});

test('a program that waits for an answer ends for what was changed since, or for another one', async () => {
  // port.sh stands for a program that needs a moment to let go: when told to end it sleeps 0.3
  // seconds and then removes "held". next.sh looks for that file, so starting too early would
  // show.
  const { run, documents, folder } = await open({
    'ask.sh': 'read -p "Old? "',
    'port.sh': 'trap "sleep 0.3; rm held; exit" HUP TERM; touch held; read -p "Port? "',
    'next.sh': 'ls held; echo next',
  });
  const press = async (name: string, text?: string) => {
    const document = (await documents.openFileByPath(join(folder, name)))!;
    if (text) document.replace(text);
    await run.runCurrentFileNow();
  };
  const says = (text: string) => expect.poll(() => run.output.text()).toContain(text);
  await press('ask.sh');
  await says('Old?');
  // The same file with another text: what waits is older than what stands in the editor, so it is
  // ended without a question.
  await press('ask.sh', 'read -p "New? "');
  await says('New?');
  await press('port.sh');
  await says('Port?');
  // It begins once the other has let go of what it held.
  await press('next.sh');
  await says('\nnext');
  // `ls` complains because "held" is gone, which proves that the trap had finished before next.sh
  // began.
  expect(run.output.text()).toContain('cannot access');
});

test('the keyboard stays in the text where F5 meets a program that has begun a line and is at work', async () => {
  // "Sum: " looks like a question, but the program sleeps and reads nothing. It must not be taken
  // for one that waits for an answer.
  const { run, documents, folder, sessions, statusText } = await open({
    'sum.sh': 'printf "Sum: "; sleep 100',
  });
  await documents.openFileByPath(join(folder, 'sum.sh'));
  await run.runCurrentFileNow();
  await expect.poll(() => run.output.text()).toContain('Sum:');
  await run.runCurrentFileNow();
  expect(statusText.value).toBe('A run is already active — Stop it first');
  expect(sessions.earlyAnswer.value).toBeUndefined();
  await run.stopRun();
});

test('F5 in a part of the program that ran last starts that anew, unasked also while it runs', async () => {
  // The interval keeps server.js alive, so the next start meets it running. cart.js is a part of
  // it through `require`, seed.js and result.csv are not.
  const { run, documents, folder, statusText } = await open({
    'server.js': "require('./lib/cart'); setInterval(() => {}, 1_000);",
    'lib/cart.js': "console.log('old');",
    'seed.js': "console.log('seeded');",
    'result.csv': '',
  });
  const press = async (name: string, text?: string) => {
    const document = (await documents.openFileByPath(join(folder, name)))!;
    if (text) document.replace(text);
    await run.runCurrentFileNow();
  };
  const says = (text: string) => expect.poll(() => run.output.text()).toContain(text);
  await press('server.js');
  await says('server.js\nold');
  // Started from the part, yet the heading names server.js: the program that ran last is begun
  // again with the new text.
  await press('lib/cart.js', "console.log('new');");
  await says('server.js\nnew');
  expect(statusText.value).toBe('Running node: server.js — cart.js is a part of it');
  // A word in a note ends nothing, nor does one that is taken back.
  (await documents.openFileByPath(join(folder, 'result.csv')))!.replace('mine');
  // Changed and changed back. The text is compared, not the fact that somebody typed, so server.js
  // counts as unchanged and the start is refused.
  const server = (await documents.openFileByPath(join(folder, 'server.js')))!;
  const text = server.read();
  server.replace('mistyped');
  server.replace(text);
  await press('server.js');
  expect(statusText.value).toBe('A run is already active — Stop it first');
  await run.stopRun();
  await press('lib/cart.js', "console.log('newest');");
  await says('server.js\nnewest');
  await run.stopRun();
  // The third argument asks for the file itself, so cart.js runs alone although server.js was the
  // last program.
  await run.runCurrentFileNow(undefined, undefined, true);
  await says('cart.js\nnewest');
  await expect.poll(() => run.isActive.value).toBe(false);
  await press('seed.js');
  await says('seeded');
  await expect.poll(() => run.isActive.value).toBe(false);
  // Who looks at what came of it.
  await press('result.csv');
  // A table of data cannot be run, so F5 in it means the program that ran last, and seed.js is
  // started once more.
  expect(statusText.value).toBe('Running node: seed.js');
});

test('says that what runs is older than its files, whoever has changed them, and starts it anew', async () => {
  // serve.sh reads two files: lib/part.sh, which is changed below, and log.txt, which it writes
  // itself while it runs.
  const { run, documents, folder, sessions, tasks } = await open({
    'lib/part.sh': 'echo old',
    'dist/all.sh': '',
    'other.sh': '',
    'serve.sh': '. lib/part.sh\n. ./log.txt\necho x=1 >log.txt; sleep 60',
    'log.txt': '',
  });
  // Out of an archive from further east.
  const ahead = new Date(Date.now() + 3_600_000);
  await utimes(join(folder, 'other.sh'), ahead, ahead);
  await documents.openFileByPath(join(folder, 'serve.sh'));
  run.config.edit({ args: 'one' });
  await run.runCurrentFileNow();
  const { program, offer } = sessions.shownSession.value!;
  await expect.poll(() => run.output.text()).toContain('old');
  await writeFile(join(folder, 'notes.txt'), 'for nobody');
  await writeFile(join(folder, 'dist/all.sh'), 'built by what runs');
  await writeFile(join(folder, 'other.sh'), 'no part of it');
  // That something does not happen cannot be polled for, so the test gives the watcher time to be
  // wrong. None of the three files written above is read by serve.sh.
  await sleep(300);
  expect(offer!.value).toBeUndefined();
  await writeFile(join(folder, 'lib/part.sh'), 'echo new');
  await expect.poll(() => offer!.value?.hint).toContain('part.sh was changed');
  await offer!.value!.run();
  // The whole text again: the restart has kept the argument "one", and the output of the first run
  // is gone.
  await expect.poll(() => run.output.text()).toBe(`[run] bash ${folder}/serve.sh one\nnew\n`);
  expect(offer!.value).toBeUndefined();
  await program!.stop();

  // The same for a task, whose command is a free line for the shell: the change of serve.sh has to
  // be noticed there too.
  tasks.form.edit({ name: 'serve', command: 'bash serve.sh' });
  await tasks.runTask();
  const { task } = tasks;
  await expect.poll(() => task.output.text()).toContain('new');
  await writeFile(join(folder, 'serve.sh'), 'echo newest; sleep 60');
  await expect.poll(() => task.offer.value?.hint).toContain('serve.sh was changed');
  await task.offer.value!.run();
  await expect.poll(() => task.output.text()).toBe('[task] bash serve.sh\nnewest\n');
  await task.program.stop();
});

test('runs the file that was in view when it was asked for, also where one has gone on to another', async () => {
  const { run, documents, folder, installRun, findCommand } = await open({ 'one.sh': '', 'two.sh': '' });
  installRun();
  const two = await documents.openFileByPath(join(folder, 'two.sh'));
  await documents.openFileByPath(join(folder, 'one.sh'));
  // Not awaited on purpose: the tab changes while the start is still under way, and the file that
  // was in view at the call has to be the one that runs.
  const running = findCommand('run-current-file')!.run();
  documents.openTabInPane(two!);
  await running;
  await expect.poll(() => run.badge.value.label).toBe('Exited 0');
  expect(run.output.text()).toContain('one.sh');
});

test('what a program has taken from its screen is no part of its output', async () => {
  // Three ways to take back text: clearing the screen together with what was scrolled away, going
  // to the top and erasing to the end, and leaving the alternate screen.
  const { run, documents, folder } = await open({
    'a.sh': "printf 'Hilde\\n\\033[H\\033[2J\\033[3Jmenu'",
    'b.sh': "printf 'Hilde\\n\\033[1;1H\\033[0Jmenu'",
    'c.sh': "printf 'menu\\033[?1049hHilde\\033[?1049l'",
  });
  for (const name of ['a.sh', 'b.sh', 'c.sh']) {
    await documents.openFileByPath(join(folder, name));
    await run.runCurrentFileNow();
    await expect.poll(() => run.badge.value.label).toBe('Exited 0');
    // The heading is optional in the pattern, as a program that clears the screen may erase that
    // line too.
    expect(run.output.text()).toMatch(/^(?:\[run\] .*\n)?menu\n\[process exited: 0\]\n$/);
  }
});

test('gives the arguments of one program to no other', async () => {
  const { run, documents, folder } = await open({ 'one.sh': '', 'two.sh': '' });
  // Returns the heading of the run, which holds the command with its arguments.
  const start = async (name: string) => {
    await documents.openFileByPath(join(folder, name));
    await run.runCurrentFileNow();
    await expect.poll(() => run.badge.value.label).toBe('Exited 0');
    return run.output.text().split('\n')[0];
  };
  await documents.openFileByPath(join(folder, 'one.sh'));
  run.config.edit({ args: 'in.csv' });
  expect(await start('two.sh')).toBe(`[run] bash ${folder}/two.sh`);
  // What was typed for one.sh comes back with it, after a run of two.sh in between that had none.
  expect(await start('one.sh')).toBe(`[run] bash ${folder}/one.sh in.csv`);
  // Also where it is picked, and F5 starts what is in view.
  run.config.edit({ name: 'One' });
  expect(await start('two.sh')).toBe(`[run] bash ${folder}/two.sh`);
});

test('runs a failed program again, not the file of it that one has mended', async () => {
  // part.sh prints a line in the form of an error message and ends with 3, which main.sh passes on
  // since it takes part.sh in with ".".
  const { run, documents, folder } = await open({
    'main.sh': '. ./part.sh',
    'part.sh': 'echo "part.sh: line 1"; exit 3',
    'other.sh': 'echo other',
  });
  await documents.openFileByPath(join(folder, 'main.sh'));
  await run.runForm();
  await expect.poll(() => run.badge.value.label).toBe('Exited 3');
  const part = await documents.openFileByPath(join(folder, 'part.sh'));
  part!.replace('echo mended');
  // Opening the part has not moved the form away from main.sh, so `runForm` starts the whole
  // program.
  await expect.poll(() => run.config.now.value.targetPath).toContain('main.sh');
  await run.runForm();
  await expect.poll(() => run.badge.value.label).toBe('Exited 0');
  expect(run.output.text()).toContain('main.sh\nmended');
  await documents.openFileByPath(join(folder, 'other.sh'));
  // other.sh belongs to nothing that ran, so the form follows it at once.
  expect(run.config.now.value.targetPath).toContain('other.sh');
});

test('runs what one looks at, also after a program with such a name has failed elsewhere', async () => {
  // Three files are called main.sh. A program must be known by its path, not by its name, or a
  // failure in "ann" would be blamed on the others.
  const { run, documents, folder } = await open({
    'ann/main.sh': 'exit 3',
    'ann/in.sh': 'echo fine',
    'bob/main.sh': 'echo fine',
    'main.sh': 'echo fine',
  });
  for (const name of ['ann/in.sh', 'bob/main.sh', 'main.sh']) {
    // Before each of the three files the failing program runs anew, so that it is the last one
    // begun when the other is started.
    for (const [each, end] of [
      ['ann/main.sh', '\n[process exited: 3]'],
      [name, 'fine\n\n[process exited: 0]'],
    ] as const) {
      await documents.openFileByPath(join(folder, each));
      await run.runCurrentFileNow();
      // The heading ends in the full path and the program's own output follows directly, so this
      // tells which file ran and not just how it ended.
      await expect.poll(() => run.output.text()).toContain(`${join(folder, each)}\n${end}`);
    }
  }
});

test.each([
  {
    name: 'main.c',
    main: '#include "part.c"\nint main(void) { return part(); }',
    part: 'int part(void) { return }',
    fixed: 'int part(void) { return 3; }',
  },
  {
    name: 'main.py',
    main: 'import sys, part\nsys.exit(part.part())',
    part: 'def part():\n    return wrong',
    fixed: 'def part():\n    return 3',
  },
])('runs $name again from a part of it that was mended and has no beginning of its own', async (program) => {
  const { name, main, part: broken, fixed } = program;
  // "main.c" gives "part.c"; the two tables above rely on these names in their `#include` and
  // `import`.
  const partName = name.replace('main', 'part');
  const { run, documents, folder } = await open({ [name]: main, [partName]: broken });
  await documents.openFileByPath(join(folder, name));
  await run.runCurrentFileNow();
  // The tone and not the label, since C fails when it is compiled and Python when it runs, and the
  // labels differ.
  await expect.poll(() => run.badge.value.tone).toBe('danger');
  const part = await documents.openFileByPath(join(folder, partName));
  // Polled, because whether a file is a part of the program is asked of the host.
  await expect.poll(() => run.config.now.value.targetPath).toContain(name);
  part!.replace(fixed);
  await run.runCurrentFileNow();
  // The 3 goes from `part` through the main file to the exit code. part.py alone would end with 0,
  // and part.c has no `main` to start.
  await expect.poll(() => run.badge.value.label).toBe('Exited 3');
});

test('a part runs alone once the program that has failed in it is gone', async () => {
  const { run, documents, folder } = await open({ 'main.py': 'import part', 'part.py': 'wrong' });
  await documents.openFileByPath(join(folder, 'main.py'));
  await run.runCurrentFileNow();
  await expect.poll(() => run.badge.value.label).toBe('Exited 1');
  // Renamed on disk, so the program that ran last no longer stands where it was. A start from its
  // part must not try to run it.
  await rename(join(folder, 'main.py'), join(folder, 'shop.py'));
  (await documents.openFileByPath(join(folder, 'part.py')))!.replace('print("alone")');
  await run.runCurrentFileNow();
  await expect.poll(() => run.output.text()).toContain('part.py\nalone');
});

test('runs the tests in a file of Python tests, unless it runs them itself', async () => {
  // test_shop.py just defines a class: run as a plain script it would end with 0 and say nothing.
  // own_test.py calls its test itself and is run as it is.
  const { run, documents, folder } = await open({
    'tests/test_shop.py':
      'import unittest\nclass Shop(unittest.TestCase):\n    def test_sum(self): self.fail("one is missing")\n',
    'tests/own_test.py': 'def test_sum(): print("own")\nif __name__ == "__main__": test_sum()',
  });
  const says = async (name: string, end: string) => {
    await documents.openFileByPath(join(folder, 'tests', name));
    await run.runCurrentFileNow();
    await expect.poll(() => run.badge.value.label).toBe(end);
    return run.output.text();
  };
  // Exit code 1 and the message of `self.fail` show that the test in the class was really carried
  // out.
  expect(await says('test_shop.py', 'Exited 1')).toContain('one is missing');
  expect(await says('own_test.py', 'Exited 0')).toContain('own');
});

test('says where a file stands that a program has looked for in the open folder', async () => {
  // sum.sh stands in "month" but runs in the open folder, so "days.csv" is not found although it
  // lies right beside the script.
  const { run, documents, folder } = await open({
    'month/sum.sh': 'echo "sum.sh: $1"; cat "$1" || exit 1',
    'month/days.csv': '1',
    'month/data': '1',
    'all.csv': '1',
  });
  await documents.openFileByPath(join(folder, 'month', 'sum.sh'));
  const says = async (args: string) => {
    run.config.edit({ args });
    await run.runCurrentFileNow();
    await expect.poll(() => run.badge.value.label).toMatch(/^Exited/);
    return run.output.text();
  };
  expect(await says('days.csv')).toContain('[The program ran in w: from there the file is month/days.csv]');
  // No note for a file that is nowhere, for one that the program does find in the open folder, for
  // a bare word without an ending, or for a name with something appended.
  for (const other of ['gone.csv', 'all.csv', 'data', 'days.csv:1'])
    expect(await says(other)).not.toContain('ran in');
});

test('what a failed program has said goes along with a prompt, as long as one has it in front', async () => {
  const { run, documents, folder, panel, addPanelTab, askSource } = await open({
    'sum.sh': 'echo "no such month"; exit 1',
    'fine.sh': 'echo fine',
  });
  // The real view is not needed; the tab has to exist so that the panel can be shown with it in
  // front.
  addPanelTab({ id: 'output', label: 'Output', order: 1, view: () => null });
  const steps: string[] = [];
  const { createAudit } = await import('../../context/redact.ts');
  const { askedNow, inFront } = await import('../../context/page/asked.ts');
  // `shown` is what was in front when the prompt was written. By default that is now, worked out
  // at each call.
  const toldWith = async (prompt: string, shown = inFront()) => {
    const { signal } = new AbortController();
    const about = {
      signal,
      audit: createAudit(askedNow(shown)),
      noteStep: (step: string) => void steps.push(step),
    };
    return askSource('failed run', { prompt, order: prompt, run: about as never });
  };
  await documents.openFileByPath(join(folder, 'sum.sh'));
  panel.showPanel('output');
  // Taken before the run, to stand for a prompt that was written earlier and sent later.
  const before = inFront();
  await run.runCurrentFileNow();
  await expect.poll(() => run.badge.value.label).toBe('Exited 1');
  // The failure came after this prompt, so it cannot be what the prompt is about.
  expect(await toldWith('A prompt that has waited since', before)).toEqual({});
  expect(await toldWith('There is an error again')).toEqual({
    fields: {
      failed_run: {
        target_path: 'sum.sh',
        exit_code: 1,
        output_tail: expect.stringContaining('no such month'),
      },
    },
  });
  // One step for the one prompt that took something along; the earlier one that got nothing has
  // left no note.
  expect(steps).toEqual(['Sent with your prompt: what sum.sh said']);
  expect(await toldWith(`What is this?\n${run.output.text()}`), 'it holds that already').toEqual({});
  panel.hidePanel();
  // With the panel hidden, nobody has the failure in front, and a prompt about something else goes
  // without it.
  expect(await toldWith('Write a letter')).toEqual({});

  await documents.openFileByPath(join(folder, 'fine.sh'));
  await run.runCurrentFileNow();
  await expect.poll(() => run.badge.value.label).toBe('Exited 0');
  expect(await toldWith('And now?')).toEqual({});
});

test('a note that has no file yet is no answer to a program that starts beside it', async () => {
  const { documents, folder } = await open({ 'ask.sh': 'read name' });
  const { typedSince } = await import('./early-answer.ts');
  documents.createUntitledFileTab();
  // This text must not count as an answer: it belongs to a document without a file.
  documents.currentDocument.peek()!.replace('buy milk');
  expect(typedSince(true).text()).toBe('');

  const program = (await documents.openFileByPath(join(folder, 'ask.sh')))!;
  program.replace('13\nread name');
  // Just what was added: "read name" was there before, and the "13\n" typed above it is what
  // counts.
  expect(typedSince(true).text()).toBe('13\n');
});

test('says what has ended a program that could not say it', async () => {
  // The inner shell ends itself with a segmentation fault, which is signal 11; the outer one
  // reports that as 128 + 11 = 139 and passes it on.
  const { run, documents, folder } = await open({ 'crash.sh': "sh -c 'kill -SEGV $$'\nexit $?" });
  await documents.openFileByPath(join(folder, 'crash.sh'));
  await run.runCurrentFileNow();
  await expect.poll(() => run.output.text()).toMatch(/\[Segmentation fault.*\n\n?\[process exited: 139/);
});

test('says why a file does not run; Stop ends what is being compiled', async () => {
  const { run, documents, folder, desktopIDE } = await open({
    'bad.c': 'int main() { retur 0; }',
    'loop.sh': 'echo ready; sleep 60',
  });
  // Nothing is open yet; the call just has to come through without throwing.
  await run.runCurrentFileNow();
  await documents.openFileByPath(join(folder, 'bad.c'));
  await run.runCurrentFileNow();
  expect(run.output.text()).toMatch(/\[error\] .*bad\.c.*\n.*error: /);
  expect(run.badge.value).toEqual({ tone: 'danger', label: 'Failed' });

  await documents.openFileByPath(join(folder, 'loop.sh'));
  await run.runCurrentFileNow();
  // Right after the start, without waiting for "ready", so that Stop meets a run which has barely
  // begun.
  await run.stopRun();
  expect(run.badge.value).toEqual({ tone: 'muted', label: 'Stopped' });
  expect(run.output.text()).toMatch(/\n\[run stopped by user\]\n$/);

  await run.runCurrentFileNow();
  await expect.poll(() => run.output.text()).toContain('\nready');
  // The character that Ctrl+C sends, given straight to the program. An end brought about this way
  // is shown as "Stopped", not as a failure.
  desktopIDE.runInput({ text: '\x03' });
  await expect.poll(() => run.badge.value.label).toBe('Stopped');
});

test('F5 shows a page and runs only programs, also while something runs', async () => {
  const { run, documents, folder, preview, markdown, statusText } = await open({
    'wait.sh': 'read x',
    'index.html': 'root',
    'site/index.html': 'old',
    'site/about.html': '',
    'site/css/own.css': '',
    'top.css': '',
    'README.md': '# Hi',
    'data.json': '{}',
    deploy: '#!/usr/bin/env python3\nprint("deployed", end="")',
  });
  const press = async (name: string) => {
    const document = await documents.openFileByPath(join(folder, name));
    await run.runCurrentFileNow();
    return document;
  };
  // This one waits for input all the while, so that the pages below are shown beside a running
  // program. That it still runs is checked before the stop.
  await press('wait.sh');
  const page = await documents.openFileByPath(join(folder, 'site/index.html'));
  page!.replace('new');
  const shown = async (name: string) => {
    await press(name);
    // Cuts off everything up to the open folder: ".../w/site/index.html" becomes
    // "site/index.html".
    return preview.typed.value.replace(/.*\/w\//, '');
  };
  // A style sheet is not shown itself; the page in the folder above it stands for it. Showing it
  // has also saved that page, as the next line checks.
  expect(await shown('site/css/own.css')).toBe('site/index.html');
  expect(page!.isDirty).toBe(false);
  expect(await shown('site/about.html')).toBe('site/about.html');
  // The page that one looks at stays.
  expect(await shown('top.css')).toBe('site/about.html');
  preview.hide();
  // Once the preview is hidden there is no page to stay with, so one is looked for again and found
  // beside top.css.
  expect(await shown('top.css')).toBe('index.html');
  await press('README.md');
  expect(markdown.activeMode.value).toBe('preview');
  await press('data.json');
  // F5 in plain data says why nothing happens and leaves the waiting program alone.
  expect(statusText.value).toMatch(/^data\.json is not known as a program/);
  expect(run.isActive.value).toBe(true);

  await run.stopRun();
  run.chooseTarget(join(folder, 'site/index.html'));
  await run.runForm();
  expect(preview.typed.value).toMatch(/site\/index\.html$/);
  expect(run.isActive.value).toBe(false);
  // The name has no ending, so the first line of the file has to tell that Python runs it.
  await press('deploy');
  await expect.poll(() => run.output.text()).toContain('[run] python');
  await expect.poll(() => run.badge.value.label).toBe('Exited 0');
  expect(run.output.text()).toContain('deployed');

  // Nothing of an earlier run is told of one that did not begin.
  const gone = await documents.openFileByPath(join(folder, 'wait.sh'));
  // Deleted on disk while its document is still open, so the start gets as far as the host and
  // fails there.
  await rm(gone!.path);
  await run.runCurrentFileNow();
  expect(run.output.text()).toMatch(/wait\.sh\n\[error\] Target file does not exist\n$/);
  // Undefined and not the 0 of "deploy": a run that did not begin has no exit code.
  expect(run.lastRunExitCode.value).toBeUndefined();
});

test('what one runs and packages is what one looks at, until one picks another', async () => {
  const { run, packs, sessions, folder, documents, adoptFolder, statusText } = await open({
    'a.sh': 'echo a',
    'b.sh': 'echo b',
    'tool.js': '',
    'notes.md': '',
    'site/index.html': '',
    'site/js/app.js': '',
    'site/letter.txt': 'Dear bank',
  });
  const look = (name: string) => documents.openFileByPath(join(folder, name));
  // The form's target relative to the folder; the 1 is for the slash between them.
  const target = () => run.config.now.value.targetPath.slice(folder.length + 1);
  const runsNow = async () => {
    await run.runForm();
    await expect.poll(() => run.badge.value.label).toBe('Exited 0');
    // The second line of the output, as the first is the heading: "[run] bash …/b.sh", then "b".
    return /exited/.test(run.output.text()) && run.output.text().split('\n')[1];
  };
  await look('a.sh');
  expect(target()).toBe('a.sh');
  await look('b.sh');
  await look('notes.md');
  // notes.md is in view, but it is no program, so the form has stayed with b.sh.
  expect(await runsNow()).toBe('b');
  expect(run.config.all.value).toEqual([]);

  // What a start saves by itself holds until the folder is opened again, a name for longer.
  run.chooseTarget(join(folder, 'a.sh'));
  await look('b.sh');
  expect(await runsNow()).toBe('a');
  // A picked program is saved when it starts, under the general name, as nobody has given it one.
  expect(run.config.all.value).toMatchObject([{ name: 'Run config' }]);
  const openAgain = async () => {
    // Closes the folder and opens it again, so that what is left comes from what was saved.
    await adoptFolder('');
    await adoptFolder(folder);
    await look('b.sh');
    return target();
  };
  // A configuration under the general name does not hold the form after reopening, which follows
  // the file in view again.
  expect(await openAgain()).toBe('b.sh');
  run.chooseTarget(join(folder, 'a.sh'));
  run.config.edit({ name: 'First' });
  run.config.save();
  expect(await openAgain()).toBe('a.sh');
  await run.runCurrentFileNow();
  await expect.poll(() => run.output.text()).toContain('\nb\n');
  // F5 has run b.sh, but the form keeps what was picked for it.
  expect(target()).toBe('a.sh');
  run.config.select();
  expect(target()).toBe('b.sh');

  // The name that one types tells what runs it; what one has chosen for it stays.
  const write = (name: string) => run.config.edit({ targetPath: join(folder, name) });
  write('tool.js');
  expect(run.config.now.value.runtime).toBe('node');
  // From here on the runtime is the person's own choice, and another name with the same ending
  // must not set it back to Node.
  run.config.edit({ runtime: 'deno' });
  write('other.js');
  expect(run.config.now.value.runtime).toBe('deno');
  run.config.select();

  await look('site/index.html');
  // The script is in view, but the open page above it is what gets packaged.
  await look('site/js/app.js');
  await packs.packageForThisComputer();
  expect(statusText.value).toMatch(/^Packaged/);
  const offer = () => sessions.shownSession.value!.offer!.value;
  expect(offer()).toMatchObject({ label: 'Package again with letter.txt' });
  // Another file is in view when the offer is taken, and still the site is packaged again, this
  // time with the letter.
  await look('b.sh');
  await offer()!.run();
  expect(packs.output.text()).toContain('can read its data: letter.txt');
  expect(offer()).toBeUndefined();
  await look('tool.js');
  await packs.packageForThisComputer();
  // No open page stands beside tool.js or above it, so it is taken for itself and refused. The
  // "[ok]" of the package before must be gone by then.
  expect(packs.output.text()).toMatch(/tool\.js\n\[error\] Package supports/);
  expect(packs.output.text()).not.toContain('[ok]');
});

test('configurations are kept for their folder, the newest first', async () => {
  const { run, folder, documents, adoptFolder, statusText } = await open({ 'a.py': '', 'b.rs': '' });
  run.config.save();
  expect(statusText.value).toBe('Target path is required');
  run.chooseTarget(join(folder, 'a.py'));
  run.config.save();
  run.config.select();
  // With no document open there is nothing to follow, so clearing the choice leaves the form
  // blank.
  expect(run.config.now.value).toEqual({ name: '', runtime: 'node', targetPath: '', args: '' });
  run.chooseTarget(join(folder, 'b.rs'));
  run.config.edit({ name: ' Two ' });
  run.config.save();
  run.config.edit({ args: '1' });
  // Saving again changes the selected entry: the list below has one "Two", with the new argument
  // and without the spaces around its name.
  run.config.save();
  const names = () => run.config.all.value.map(({ name, runtime, args }) => [name, runtime, args].join());
  expect(names()).toEqual(['Two,rust,1', 'Run config,python,']);

  // F5 leaves what was picked.
  await documents.openFileByPath(join(folder, 'a.py'));
  await run.runCurrentFileNow();
  expect(run.config.now.value).toMatchObject({ runtime: 'rust', args: '1' });

  await adoptFolder('');
  // The list belongs to the folder: it is empty without one and comes back with it.
  expect(names()).toEqual([]);
  expect(run.config.now.value.targetPath).toBe('');
  await adoptFolder(folder);
  expect(names()).toHaveLength(2);
  run.config.remove();
  expect(run.config.now.value.runtime).toBe('python');
});

test('a task is a line for the shell, saved with its first start; it runs beside a run', async () => {
  const { tasks, sessions, run, folder, documents, statusText } = await open({ 'wait.sh': 'read x' });
  await tasks.runTask();
  expect(statusText.value).toBe('Task command is required');
  await documents.openFileByPath(join(folder, 'wait.sh'));
  await run.runCurrentFileNow();

  // Pipes, quotes and `&&` are for the shell to read. `printf` gives "a|b|", `tr` makes "a-b-" of
  // it and `pwd` adds the folder behind it. The outer spaces are trimmed when it is saved.
  tasks.form.edit({ name: '', command: ' printf "%s|" a b | tr "|" "-" && pwd && exit 3 ' });
  await tasks.runTask();
  // An empty name falls back to "Task", in the list of outputs as in what is saved.
  expect(sessions.shownSession.value?.name).toBe('Task');
  expect(tasks.form.all.value).toMatchObject([
    { name: 'Task', command: 'printf "%s|" a b | tr "|" "-" && pwd && exit 3' },
  ]);
  await expect.poll(() => tasks.task.badge.value.label).toBe('Exited 3');
  expect(tasks.task.output.text()).toContain(`\na-b-${folder}\n\n[task exited: 3]\n`);

  tasks.form.edit({ name: 'long', command: 'sleep 60' });
  await tasks.runTask();
  // Unlike a changed program, a task that runs is not replaced: the second start is refused.
  await tasks.runTask();
  expect(statusText.value).toBe('Task already running');
  await tasks.task.program.stop();
  expect(tasks.task.badge.value.label).toBe('Stopped');
  // The new name and command went into the entry that was selected, so there is still one.
  expect(tasks.form.all.value).toHaveLength(1);
  // wait.sh has been waiting since the beginning; neither the tasks nor stopping one has touched
  // it.
  expect(run.isActive.value).toBe(true);
  await run.stopRun();
});

test('what a program has erased is not read as what it said', async () => {
  const { output } = (await open({})).run;
  output.begin('[run]');
  // A spinner is drawn, the cursor goes back to the first column and the line is erased. The "2"
  // stands on the line above and stays.
  void output.write('2\r\n⠙\x1b[1G\x1b[0K');
  output.end('\n[exited]');
  expect(output.text()).toBe('[run]\n2\n\n[exited]\n');
});

test('knows a program that waits for an answer by its last line', async () => {
  const { output } = (await open({})).run;
  // Pairs of what was written and whether it is a question. A prompt may end in a line break,
  // carry colours or be redrawn in place; a progress line that returns to its beginning, or a
  // question with other text after it, is none.
  for (const [said, asks] of [
    ['Your name: ', true],
    ['\x1b[1G\x1b[0J> \x1b[3G', true],
    ['How old are you?\r\n', true],
    ['\x1b[1mYour name:\x1b[0m\r\n', true],
    ['Why?\r\nListening on http://localhost:3000/\r\n', false],
    ['done 1\rdone 2\r\n\x1b[0m', false],
    ['\r  0%|    | 0/9 [00:00<?, ?it/s]', false],
    ['\x1b[32m10 %\x1b[0m\r', false],
    ['Name: Ada\r\n\x1b[?2004l\r\x1b[?2004hAge: ', true],
    ['Age: \r\x1b[KAge: ', true],
  ] as const) {
    // Begins afresh for each pair, so that the last line of one is not judged with the next.
    output.begin('[run]');
    void output.write(said);
    // The text is compared along with the result, so that a failure shows which pair it was.
    expect([said, output.asks()]).toEqual([said, asks]);
  }
});
