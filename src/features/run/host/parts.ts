/** Which files a program consists of, as far as its texts name them. */
import { dirname, extname, join } from 'node:path';
import { foldersAbove, isFile, liesIn, readText } from '../../../real-path.ts';
import { runtimeOf } from '../runtimes.ts';

const MOST_FILES = 2_000;

/**
 * Tells of other files of the folder whether a program takes them in: it names them, or what it names does. Its texts are read once,
 * for however many a build or a switch to another branch has changed.
 */
export function isPartOf(program: string, folder: string): (path: string) => boolean {
  // Another branch may not have it.
  if (!isFile(program)) return () => false;
  const runtime = runtimeOf(program, '');
  const isCompiled = /^(?:c|cpp|java)$/.test(runtime ?? '');
  let parts: readonly string[] | undefined;
  return (path) => {
    if (runtime === 'go' && extname(path) === '.go') {
      return !path.endsWith('_test.go') && moduleOf(program) === moduleOf(path);
    }
    // They are compiled with what lies beside them.
    if (isCompiled && runtimeOf(path, '') === runtime && dirname(program) === dirname(path)) return true;
    parts ??= partsOf(program, folder);
    return parts.includes(path);
  };
}

function partsOf(program: string, folder: string): readonly string[] {
  const parts = new Set([program]);
  const around = foldersAbove(program).filter((place) => liesIn(folder, place));
  const places = around.flatMap((place) => [place, join(place, 'src')]);
  for (const part of parts) {
    if (parts.size > MOST_FILES) break;
    for (const named of namedIn(part, places)) if (liesIn(folder, named)) parts.add(named);
  }
  return [...parts];
}

/** Its packages name each other by the module, and those that a program does not use are few. */
const moduleOf = (path: string): string =>
  foldersAbove(path).find((folder) => isFile(join(folder, 'go.mod'))) ?? dirname(path);

const SCRIPT = /\.[cm]?[jt]sx?$/i;
const SCRIPTS = ['.js', '.ts', '.mjs', '.cjs', '.tsx', '.jsx', '.mts', '.cts'];
const PYTHON = /\.pyw?$/i;

function namedIn(file: string, places: readonly string[]): string[] {
  const endings = SCRIPT.test(file) ? SCRIPTS : [extname(file)];
  const forms = (path: string) => [
    path,
    ...endings.map((ending) => path.replace(SCRIPT, '') + ending),
    ...endings.map((ending) => join(path, (PYTHON.test(file) ? '__init__' : 'index') + ending)),
  ];
  const text = readText(file);
  const names = PYTHON.test(file) ? modulesIn(text) : quotedIn(text);
  return names.flatMap((name) => {
    const isBeside = name.startsWith('.');
    // Scripts call packages so.
    const others = SCRIPT.test(file) ? [] : [dirname(file), ...places];
    const around = isBeside ? [dirname(file)] : others;
    return around.flatMap((place) => forms(join(place, name))).find(isFile) ?? [];
  });
}

/** "import './cart.js'", "require_relative 'cart'", "include __DIR__ . '/cart.php'", ". ./cart.sh" */
const QUOTED =
  /(?:\b(?:from|import|require\w*|include\w*|source|dofile)\b[\s(]*(?:__DIR__[\s.]*)?|^[ \t]*\.[ \t]+)(?:(["'`])([^"'`\n]+)\1|([\w./-]+\.\w+))/gm;
const quotedIn = (text: string): string[] =>
  Array.from(text.matchAll(QUOTED), ([, , quoted, bare]) => quoted ?? bare!);

/** A server is started by a name: "uvicorn.run('shop.main:app')". */
const SERVED = /["']([\w.]+):\w+["']/g;

/** As paths, of "from .shop import cart" both "./shop" and "./shop/cart". */
function modulesIn(text: string): string[] {
  const served = Array.from(text.matchAll(SERVED), ([, name]) => asPath(name!));
  const all = text.matchAll(/^[ \t]*(?:from[ \t]+([\w.]+)[ \t]+)?import[ \t]*(?:\(([^)]*)|([^\n#;]+))/gm);
  const imported = Array.from(all).flatMap(([, from, inBrackets, inLine]) => {
    const names = (inBrackets ?? inLine!).split(',').flatMap((name) => /\w[\w.]*/.exec(name)?.[0] ?? []);
    const beside = from && !from.endsWith('.') ? `${from}.` : (from ?? '');
    return [...(from ? [from] : []), ...names.map((name) => beside + name)].map(asPath);
  });
  return [...imported, ...served];
}

/** One dot is the folder of the file, each further one that above. */
const asPath = (module: string): string => {
  const [dots] = /^\.*/.exec(module)!;
  const up = dots && `./${'../'.repeat(dots.length - 1)}`;
  return up + module.slice(dots.length).replaceAll('.', '/');
};
