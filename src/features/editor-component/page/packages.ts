/**
 * What scripts call a project's own packages in their imports: "@shop/types" for the folder "packages/types", as its
 * "package.json" says. These lead to what people wrote, not to what was built of it.
 */
import { ts } from 'monaco-editor/languages/features/typescript/ts.worker.js';
import { parseObject, textOf } from '../../../json.ts';
import { above, type Files } from './aliases.ts';

const { typescript } = ts;

interface Found {
  readonly resolvedModule?: { readonly resolvedFileName: string; readonly extension: string };
  readonly failedLookupLocations?: readonly string[];
}

/** The addresses of each "package.json". */
export const packageFiles = new Set<string>();

/** Their folders, by name. */
let known: ReadonlyMap<string, string> | undefined;
/** When the text of any file is another one. */
export const forgetPackages = (): void => void (known = undefined);

function foldersByName(files: Files): ReadonlyMap<string, string> {
  const named = [...packageFiles].map((address) => {
    const { name } = parseObject(files.readFile(address) ?? '') ?? {};
    return [textOf(name), above(address)] as const;
  });
  // Of two with one name the first in the list counts.
  return new Map(named.filter(([name]) => name).reverse());
}

/** Where a file of a package may have been written: a build puts it elsewhere, or has yet to. */
function sourcesOf(path: string): readonly string[] {
  const [, name, kind = ''] =
    /^\/(?:dist|build|lib|out)\/(?:src\/)?(.+?)(?:\.d)?\.([cm]?)[jt]sx?$/.exec(path) ?? [];
  return name ? [`/src/${name}.${kind}ts`, `/src/${name}.tsx`, `/src/${name}.${kind}js`, path] : [path];
}

/** Undefined for the name of no such package. */
export function findInPackages(name: string, from: string, options: object, files: Files): Found | undefined {
  known ??= foldersByName(files);
  const called = [...known.keys()].find((each) => `${name}/`.startsWith(`${each}/`));
  if (!called) return undefined;
  // For the compiler each lies where an installation would link it.
  const link = `${above(from)}/node_modules/${called}`;
  const placesOf = (path: string) =>
    path.startsWith(`${link}/`)
      ? sourcesOf(path.slice(link.length)).map((place) => known!.get(called) + place)
      : [];
  const place = (path: string) => placesOf(path).find((each) => files.fileExists(each));
  const found: Found = typescript.resolveModuleName(
    name,
    from,
    { ...options, moduleResolution: typescript.ModuleResolutionKind.Bundler },
    {
      directoryExists: (path: string) => `${link}/`.startsWith(`${path}/`) || path.startsWith(`${link}/`),
      fileExists: (path: string) => place(path) !== undefined,
      readFile: (path: string) => files.readFile(place(path) ?? ''),
    },
  );
  const file = found.resolvedModule && place(found.resolvedModule.resolvedFileName);
  return {
    ...(file && { resolvedModule: { resolvedFileName: file, extension: /(?:\.d)?\.\w+$/.exec(file)![0] } }),
    failedLookupLocations: found.failedLookupLocations?.flatMap(placesOf) ?? [],
  };
}
