/** What the editor's own reader of JavaScript and TypeScript is asked beyond what the component asks it. */
import type * as Monaco from 'monaco-editor/editor.js';

/** What stands at a place: sentences are templates, strings of several words and what is written between tags. */
export type TextKind = 'code' | 'string' | 'sentence';

/** Where something stands. */
export interface Place {
  readonly address: string;
  readonly range: Monaco.IRange;
  /** It only names what another file holds, which is not known yet, or not there. */
  readonly isImport?: boolean;
}

/** Where the imports of open files may lead: addresses of files that are not open. */
export interface Imports {
  /** The reader has yet to hear whether there is one, and its text. */
  readonly unknown: readonly string[];
  readonly known: readonly string[];
}

interface Questions {
  isWithinFunction(address: string, offset: number): Promise<boolean>;
  textKindAt(address: string, offset: number): Promise<TextKind>;
  definitions(address: string, offset: number): Promise<readonly Place[]>;
  /** Also those in the files of `lookThrough`. */
  references(address: string, offset: number): Promise<readonly Place[]>;
}

interface ScriptWorker extends Questions {
  /** `isAnew`: where no file was, there may be one by now. `packages` are the addresses of each "package.json". */
  imports(options: { readonly isAnew: boolean; readonly packages: readonly string[] }): Promise<Imports>;
  /** Those of a part that stand in tags, as the component wants them; what they are, the compiler's numbers tell. */
  wordsInTags(address: string, begin: number, end: number): Promise<readonly number[]>;
  lookThrough(addresses: readonly string[]): Promise<void>;
  /** By address; without a text there is no such file. */
  takeTexts(texts: readonly (readonly [string, string?])[]): Promise<void>;
}

/** Answers what is asked about a place in a script; undefined for what is no script. */
export async function askAboutScript<Question extends keyof Questions>(
  question: Question,
  model: Monaco.editor.ITextModel,
  position: Monaco.IPosition,
): Promise<Awaited<ReturnType<Questions[Question]>> | undefined> {
  const worker = await scriptWorkerOf(model);
  // Its tab may have closed meanwhile.
  if (model.isDisposed()) return undefined;
  const answer = worker?.[question](model.uri.toString(), model.getOffsetAt(position));
  return answer as Promise<Awaited<ReturnType<Questions[Question]>>> | undefined;
}

let loading: ReturnType<typeof load> | undefined;
const load = () => import('monaco-editor/languages/features/typescript/register.js');
const loadScripts = () => (loading ??= load());

/** Its reader, which has its text as it stands; undefined for what is no script. */
export async function scriptWorkerOf(model: Monaco.editor.ITextModel): Promise<ScriptWorker | undefined> {
  const language = model.getLanguageId();
  if (!/^(java|type)script$/.test(language)) return undefined;
  const scripts = await loadScripts();
  const workerFor = await (language === 'javascript'
    ? scripts.getJavaScriptWorker()
    : scripts.getTypeScriptWorker());
  return (await workerFor(model.uri)) as unknown as ScriptWorker;
}

/** Looks for mistakes in all open scripts again. */
export async function checkScripts(): Promise<void> {
  const scripts = await loadScripts();
  for (const service of [scripts.javascriptDefaults, scripts.typescriptDefaults]) service.setExtraLibs([]);
}

const JSON_STRING = /"(?:[^"\\]|\\.)*"/g;

/** Behind a blank in a string, as in a file of translations or where a game's level is drawn. */
export function isSentenceInJson(
  model: Monaco.editor.ITextModel,
  { lineNumber, column }: Monaco.IPosition,
): boolean {
  if (model.getLanguageId() !== 'json') return false;
  const before = model.getLineContent(lineNumber).slice(0, column - 1);
  return /".*\s/.test(before.replace(JSON_STRING, ''));
}

/** In sentences no word is offered: the Enter that ends a line would take it. */
export async function textKindAt(
  model: Monaco.editor.ITextModel,
  position: Monaco.IPosition,
): Promise<TextKind> {
  if (isSentenceInJson(model, position)) return 'sentence';
  if (model.getLanguageId() !== 'html')
    return (await askAboutScript('textKindAt', model, position)) ?? 'code';
  const before = model.getValue().slice(0, model.getOffsetAt(position));
  const last = (text: string) => before.lastIndexOf(text);
  const isCode =
    last('<script') > last('</script') || last('<style') > last('</style') || last('<') > last('>');
  return isCode ? 'code' : 'sentence';
}
