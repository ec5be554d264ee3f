/**
 * What a project has scripts call its own files in imports: "@/cart" for "src/cart.ts", as its "tsconfig.json" or
 * "jsconfig.json" says. The compiler's own reader knows what these settings extend.
 */
import { ts } from 'monaco-editor/languages/features/typescript/ts.worker.js';

const { typescript } = ts;

/** Options of the compiler. */
interface Aliases {
  readonly baseUrl?: string;
  readonly paths?: Readonly<Record<string, readonly string[]>>;
  readonly pathsBasePath?: string;
}

/** Those of the open folder, by their addresses. */
export interface Files {
  fileExists(address: string): boolean;
  readFile(address: string): string | undefined;
}

/** By the folder of a script. */
const known = new Map<string, Aliases>();
/** When the text of any file is another one. */
export const forgetAliases = (): void => known.clear();

/** The addresses of the settings that count, and of those that would if they were there. */
export const aliasSettings = new Set<string>();

export const above = (address: string): string => address.slice(0, address.lastIndexOf('/'));

/** The nearest settings count. */
export function aliasesFor(address: string, files: Files): Aliases {
  const folder = above(address);
  if (folder.length <= 'file://'.length) return {};
  let aliases = known.get(folder);
  if (!aliases) {
    const settings = ['tsconfig.json', 'jsconfig.json'].map((name) => `${folder}/${name}`);
    const [found] = settings.filter((each) => isThere(each, files));
    aliases = found ? aliasesIn(found, files) : aliasesFor(folder, files);
    known.set(folder, aliases);
  }
  return aliases;
}

function isThere(settings: string, files: Files): boolean {
  aliasSettings.add(settings);
  return files.fileExists(settings);
}

function aliasesIn(settings: string, files: Files, isPart = false): Aliases {
  const reader = {
    useCaseSensitiveFileNames: true,
    fileExists: (address: string) => isThere(address, files),
    readFile: (address: string) => files.readFile(address),
    readDirectory: () => [],
  };
  const { config = {} } = typescript.parseConfigFileTextToJson(settings, files.readFile(settings));
  const { options, projectReferences = [] } = typescript.parseJsonConfigFileContent(
    config,
    reader,
    above(settings),
    undefined,
    settings,
  );
  const { baseUrl, paths, pathsBasePath }: Aliases = options;
  if (baseUrl || paths || isPart) return { baseUrl, paths: paths && wellFormed(paths), pathsBasePath };
  // They may do no more than name the parts of a project.
  const parts: string[] = projectReferences.map(typescript.resolveProjectReferencePath);
  const found = parts.filter(reader.fileExists).map((part) => aliasesIn(part, files, true));
  return found.find((part) => part.baseUrl || part.paths) ?? {};
}

/** The compiler would fail at any other value. */
const wellFormed = (paths: object): Aliases['paths'] =>
  Object.fromEntries(
    Object.entries(paths).filter(
      ([, places]) => Array.isArray(places) && places.every((place) => typeof place === 'string'),
    ),
  );
