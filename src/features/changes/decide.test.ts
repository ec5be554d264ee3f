/** Runs the everyday turns of `turns.txt`. */
import { expect, test } from 'vitest';
import { readTurns, type Turn } from '../../../test/turns.ts';
import { readWish } from '../prompt/wish.ts';
import { type Asked, type Decision, decideChanges, filesInReply, onlySaid } from './decide.ts';
import type { Project } from './said.ts';

/**
 * A project made of nothing but a list of paths; folders exist by virtue of the files in them.
 */
const project = (files: readonly string[]): Project => ({
  // Absolute paths and those that start with two dots have no place in the project.
  placeOf: (path) => (/^(?:\/|\.\.)/.test(path) ? null : path),
  // The slash at the end of both sides keeps the match to whole names: "src" is found through
  // "src/app.js", but "src/ap" is not.
  exists: (place) => files.some((file) => `${file}/`.startsWith(`${place.replace(/\/$/, '')}/`)),
  // The slash in front does the same for the start of a name: "cart.js" is found in "lib/cart.js",
  // "art.js" is not.
  hasFile: (name) => files.some((file) => `/${file}`.endsWith(`/${name}`)),
  // With no owner and no actor, nothing but the prompt, the path and the setting can hold a change
  // back.
  targetOf: (place) => ({ files: [place], owner: '', actor: '' }),
});

const turns = readTurns();

/**
 * Puts a decision in the short form of the expected lines: the path, then the outcome and what
 * remains of the reason. A reason that starts with "you wrote" becomes "ruled out", whatever the
 * outcome.
 */
const told = ({ action, outcome, why }: Decision) => {
  // Doubts about the prompt vanish altogether, so the line ends with the outcome; other reasons
  // lose only their tail.
  const reason = why.replace(/^your prompt may .*| in your prompt$| — .*$/, '');
  const isRuledOut = why.startsWith('you wrote');
  return `${action.path}: ${isRuledOut ? 'ruled out' : [outcome, reason].filter(Boolean).join(', ')}`;
};

function outcomeOf({ prompt, earlier, mode, files, actions, reply }: Turn, autoApply = true): string[] {
  const asked: Asked = {
    wish: readWish(prompt, earlier),
    gate: { mode },
    project: project(files),
    autoApply,
  };
  // Files in the text of the reply count only for a turn that lists no actions.
  const sent = actions.length ? actions : filesInReply(reply, asked).map(onlySaid);
  return decideChanges(sent, asked).map(told);
}

// Collects all mismatches before the one assertion, so that a single run shows every turn that has
// gone wrong.
test('what becomes of the changes of everyday turns', () => {
  const wrong = turns.flatMap((turn) => {
    const [is, should] = [outcomeOf(turn).join('\n  '), turn.expected.join('\n  ')];
    return is === should ? [] : `${turn.prompt}\n  ${is}\n  should be\n  ${should}\n`;
  });
  expect(wrong.join('\n')).toBe('');
});

// Without auto-apply an outcome may only stay the same or go from "written" to "offered", with the
// same reason. Lines are compared by position, so both runs must give their decisions in the same
// order.
test('whoever wants to review changes of existing files loses nothing else by it', () => {
  const wrong = turns.filter((turn) => {
    const reviewed = outcomeOf(turn, false);
    return outcomeOf(turn).some((outcome, at) => {
      const isLess = reviewed[at] === outcome.replace(/: written\b/, ': offered');
      return reviewed[at] !== outcome && !isLess;
    });
  });
  expect(wrong.map(({ prompt }) => prompt)).toEqual([]);
});

// The set shows that both files get the same reason. With auto-apply off the reason is empty even
// for the doubtful prompt.
test('whoever lets changes be written reads why some wait', () => {
  const actions = ['cart.js', 'invoice.js'].map((path) => ({ type: 'apply_edit', path }));
  const reasons = (prompt: string, autoApply = true) => {
    const asked = {
      wish: readWish(prompt),
      gate: { mode: 'agent' },
      project: project([]),
      autoApply,
    } as const;
    return new Set(decideChanges(actions, asked).map(({ why }) => why));
  };
  expect([...reasons('round in the cart, the invoice is done')]).toEqual([
    'your prompt may not mean all of these files',
  ]);
  expect([...reasons('why are there no decimals?')]).toEqual(['your prompt may ask for no change of files']);
  expect([...reasons('show two decimals')]).toEqual(['']);
  expect([...reasons('round in the cart, the invoice is done', false)]).toEqual(['']);
});

// The new file, the removal of the old one and the edit of the import stand or fall together: when
// the edit does not use the new name, all three are offered.
test('what names a file by its new name is written with its renaming', () => {
  const renaming = { from: 'src/header.js', to: 'src/top-bar.js' };
  const base = "import { Header } from './header.js';\n";
  const outcomes = (replace: string) =>
    decideChanges(
      [
        { type: 'create_file', path: renaming.to, content: 'text', meta: { renaming } },
        { type: 'delete_file', path: renaming.from, meta: { renaming, base: 'text' } },
        {
          type: 'apply_edit',
          path: 'src/app.js',
          edits: [{ old_text: base, new_text: replace }],
          meta: { base },
        },
      ],
      {
        wish: readWish('rename src/header.js to top-bar.js and fix the imports'),
        gate: { mode: 'agent' },
        project: project([renaming.from, 'src/app.js']),
        autoApply: true,
      },
    ).map(({ outcome }) => outcome);
  // The replacement hits the path and not the imported name, since "Header" has a capital letter.
  expect(new Set(outcomes(base.replace('header', 'top-bar')))).toEqual(new Set(['written']));
  expect(new Set(outcomes('start();\n'))).toEqual(new Set(['offered']));
});

// The import names the file without its extension and still counts as meant by the renaming, while
// the line below it in the same file does not.
test('who has a file renamed also means the lines that import it, and no others', () => {
  const base = "import { Header } from './header';\nconst a = 1;\n";
  const outcomeOfEdit = (old_text: string, new_text: string) =>
    decideChanges(
      [{ type: 'apply_edit', path: 'app.tsx', edits: [{ old_text, new_text }], meta: { base } }],
      {
        wish: readWish('rename header.tsx to top-bar.tsx'),
        gate: { mode: 'agent' },
        project: project(['app.tsx', 'header.tsx']),
        autoApply: true,
      },
    ).map(({ outcome }) => outcome);
  expect(outcomeOfEdit("'./header'", "'./top-bar'")).toEqual(['written']);
  expect(outcomeOfEdit('const a = 1;', 'const a = 2;')).toEqual(['offered']);
});

// Auto-apply is off, so it is the request to create the file that gets it written; once the file
// exists, the same words are not enough.
test('a file that is to be new replaces none without a review', () => {
  const outcomes = (prompt: string, ...files: string[]) =>
    decideChanges([{ type: 'create_file', path: 'README.md', content: 'text' }], {
      wish: readWish(prompt),
      gate: { mode: 'agent' },
      project: project(files),
      autoApply: false,
    }).map(({ outcome }) => outcome);
  expect(outcomes('create README.md and util.py')).toEqual(['written']);
  expect(outcomes('create README.md and util.py', 'README.md')).toEqual(['offered']);
});

// Ticked means that no decision is in doubt, so one doubtful file makes the result false. The last
// two prompts do name the file, but in a question and in a text quoted below the request.
test('a file of secrets is ticked only for whoever speaks of it alone, and sees no other change', () => {
  const isTicked = (prompt: string, ...paths: string[]) =>
    decideChanges(
      paths.map((path) => ({ type: 'write_full_file', path, content: 'text' })),
      {
        wish: readWish(prompt),
        gate: { mode: 'agent' },
        project: project(['.env', 'server.js']),
        autoApply: true,
      },
    ).every(({ isDoubt }) => !isDoubt);
  expect(isTicked('set PORT to 80 in .env', '.env')).toBe(true);
  expect(isTicked('read the port from .env', 'server.js', '.env')).toBe(false);
  expect(isTicked('why is the port in .env wrong?', '.env')).toBe(false);
  expect(isTicked('fix this issue:\nThe port in .env is wrong', '.env')).toBe(false);
});

test('what the system acts on is offered, and ticked only for whoever names it alone', () => {
  const outcomes = (prompt: string, ...paths: string[]) =>
    decideChanges(
      paths.map((path) => ({ type: 'write_full_file', path, content: 'text' })),
      {
        wish: readWish(prompt),
        gate: { mode: 'agent' },
        project: {
          ...project(['.zshrc']),
          // Gives each place an actor, so that the outcome hangs on that and not only on the name
          // of the file.
          targetOf: (place) => ({ files: [place], owner: '', actor: 'git' }),
        },
        autoApply: true,
      },
    ).map(({ outcome, isDoubt }) => `${outcome}${isDoubt ? ', unticked' : ''}`);
  expect(outcomes('add an alias for git status to .zshrc', '.zshrc')).toEqual(['offered']);
  expect(outcomes('add a small helper', '.zshrc')).toEqual(['offered, unticked']);
  // The prompt names just the first file, yet the second one beside it takes the tick from both.
  expect(outcomes('add an alias to .zshrc', '.zshrc', '.profile')).toEqual(
    Array(2).fill('offered, unticked'),
  );
});

test('a new file whose name hides something is not written, one that is there stays the person’s', () => {
  const outcome = (path: string, ...files: string[]) =>
    decideChanges([{ type: 'write_full_file', path, content: 'text' }], {
      wish: readWish('write the notes'),
      gate: { mode: 'agent' },
      project: project(files),
      autoApply: true,
    })[0]!.outcome;
  // The character turns the direction of the text, so the name would be shown as if it ended in
  // ".txt".
  expect(outcome('notes\u202Etxt.js')).toBe('refused');
  // The emoji holds an invisible joiner too, which must not count as hiding something.
  expect(outcome('notes 👩‍💻.md')).toBe('written');
  // The long "ſ" matches "s" when case is ignored by Unicode rules, so this passes for the file of
  // agent rules.
  expect(outcome('AGENTſ.md')).toBe('offered');
  // The name ends in a control character, but the file is already there.
  expect(outcome('Icon\r', 'Icon\r')).toBe('written');
});

// The twin is a file of the same name elsewhere. A bare "cart.js" may mean that one, so the new
// file waits; a prompt that gives the folder leaves no such doubt.
test('a mere name in the prompt may mean the file in some folder', () => {
  const outcome = (prompt: string, path: string, twin: string) =>
    decideChanges([{ type: 'write_full_file', path, content: 'text', meta: { twin } }], {
      wish: readWish(prompt),
      gate: { mode: 'agent' },
      project: project([twin]),
      autoApply: true,
    })[0]!.outcome;
  expect(outcome('rewrite cart.js', 'cart.js', 'lib/cart.js')).toBe('offered');
  expect(outcome('write shop/cart.js', 'shop/cart.js', 'cart.js')).toBe('written');
});
