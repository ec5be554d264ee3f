/** What the editor's own reader of JavaScript and TypeScript is asked beyond what the component asks it. */
import type * as Monaco from 'monaco-editor/editor.js';

/** What stands at a place: sentences are templates and what is written between tags. */
export type TextKind = 'code' | 'string' | 'sentence';

interface ScriptWorker {
  isWithinFunction(address: string, offset: number): Promise<boolean>;
  textKindAt(address: string, offset: number): Promise<TextKind>;
}

/** Answers what is asked about a place in a script; undefined for what is no script. */
export async function askAboutScript<Question extends keyof ScriptWorker>(
  question: Question,
  model: Monaco.editor.ITextModel,
  position: Monaco.IPosition,
): Promise<Awaited<ReturnType<ScriptWorker[Question]>> | undefined> {
  const language = model.getLanguageId();
  if (!/^(java|type)script$/.test(language)) return undefined;
  const scripts = await import('monaco-editor/languages/features/typescript/register.js');
  const workerFor = await (language === 'javascript'
    ? scripts.getJavaScriptWorker()
    : scripts.getTypeScriptWorker());
  const worker = (await workerFor(model.uri)) as unknown as ScriptWorker;
  const answer = worker[question](model.uri.toString(), model.getOffsetAt(position));
  return answer as Promise<Awaited<ReturnType<ScriptWorker[Question]>>>;
}

/** In sentences no word is offered: the Enter that ends a line would take it. */
export async function textKindAt(
  model: Monaco.editor.ITextModel,
  position: Monaco.IPosition,
): Promise<TextKind> {
  if (model.getLanguageId() !== 'html')
    return (await askAboutScript('textKindAt', model, position)) ?? 'code';
  const before = model.getValue().slice(0, model.getOffsetAt(position));
  const last = (text: string) => before.lastIndexOf(text);
  const isCode =
    last('<script') > last('</script') || last('<style') > last('</style') || last('<') > last('>');
  return isCode ? 'code' : 'sentence';
}
