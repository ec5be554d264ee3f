/** `java FILE` knows this one file. Where it uses classes of others, these are compiled with it, and nothing else is. */
import { existsSync } from 'node:fs';
import { copyFile, readdir, readFile } from 'node:fs/promises';
import { basename, delimiter, dirname, join } from 'node:path';
import type { ProgramResult } from '../../processes/host/program.ts';

interface JavaFile {
  readonly path: string;
  /** Without comments, and texts empty. */
  readonly code: string;
  /** The classes and the like that others can use, the first one leading. */
  readonly types: readonly string[];
}

const NOT_CODE = /"""[\s\S]*?"""|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|\/\/.*|\/\*[\s\S]*?\*\//g;
const NAME = String.raw`\b(?:class|interface|enum|record)\s+([\p{L}_$][\p{L}\p{N}_$]*)`;

async function read(path: string): Promise<JavaFile> {
  const code = (await readFile(path, 'utf8').catch(() => '')).replace(NOT_CODE, '""');
  return {
    path,
    code,
    types: Array.from(outermost(code).matchAll(new RegExp(NAME, 'gu')), ([, name]) => name!),
  };
}

/** What stands in no braces. */
function outermost(code: string): string {
  let depth = 0;
  return code.replace(/[{}]|[^{}]+/g, (part) => {
    if (part === '{') depth++;
    else if (part === '}') depth--;
    else if (depth === 0) return part;
    return ' ';
  });
}

/** Those of `others` that a file needs, and those that these need. An earlier copy of it has its classes too. */
function usedBy(file: JavaFile, all: readonly JavaFile[]): JavaFile[] {
  const others = all.filter(({ types }) => !types.some((type) => file.types.includes(type)));
  const used = new Set([file]);
  for (const { code } of used) {
    const words = new Set(code.match(/[\p{L}\p{N}_$]+/gu));
    for (const other of others) if (other.types.some((type) => words.has(type))) used.add(other);
  }
  return [...used].slice(1);
}

/** Where Maven and Gradle keep what a program reads: its code lies beside that, below "src/main/java". */
function resourcesFor(path: string): readonly string[] {
  const [code] = /^.*[\\/]src[\\/][^\\/]+[\\/]java(?=[\\/])/.exec(path) ?? [];
  return code ? [join(dirname(code), 'resources')].filter(existsSync) : [];
}

type Compile = (sources: readonly string[], sourcePath: string) => Promise<ProgramResult>;

/**
 * Compiles a file into `classes` with what it uses. Gives back what `java` is to be told. It would take a "Random.class" of the
 * folder for that of the language: undefined only where the file uses no others and does not compile, as it then says best why.
 */
export async function compileWithClasses(
  path: string,
  classes: string,
  compile: Compile,
): Promise<{ readonly made: ProgramResult; readonly args: readonly string[] } | undefined> {
  const folder = dirname(path);
  const file = await read(path);
  const outer = outermost(file.code);
  const [, inside = ''] = /\bpackage\s+([^\s;]+)\s*;/.exec(outer) ?? [];
  const top = join(folder, ...inside.split('.').map((name) => (name ? '..' : '.')));
  const names = (await readdir(folder)).filter((name) => name.endsWith('.java') && name !== basename(path));
  const used = usedBy(file, await Promise.all(names.map((name) => read(join(folder, name)))));
  const imports = Array.from(outer.matchAll(/\bimport\s+(?:static\s+)?([^\s.;]+)\./g), ([, first]) => first!);
  const resources = resourcesFor(path);
  const isAlone = !used.length && !resources.length && !imports.some((first) => existsSync(join(top, first)));

  const stem = basename(path, '.java');
  const [, named = stem] = new RegExp(String.raw`\bpublic\b[^;]*?${NAME}`, 'u').exec(outer) ?? [];
  // The compiler wants a public class in a file of its name.
  const source = named === stem ? path : join(classes, `${named}.java`);
  if (source !== path) await copyFile(path, source);
  // Others may have a class that goes by the name of one of the language's own.
  let made = await compile([source], classes);
  if (made.code !== 0 && isAlone) return undefined;
  if (made.code !== 0) {
    const hidden = used.filter(({ path, types }) => !types.includes(basename(path, '.java')));
    made = await compile([source, ...hidden.map(({ path }) => path)], top);
  }
  const main = /\bmain\s*\(/.test(outer) ? stem : (file.types[0] ?? stem);
  return {
    made: { ...made, stderr: made.stderr.replaceAll(source, path) },
    args: [
      '-cp',
      [classes, ...resources, process.env.CLASSPATH || '.'].join(delimiter),
      inside ? `${inside}.${main}` : main,
    ],
  };
}
