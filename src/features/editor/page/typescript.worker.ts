/**
 * Checks JavaScript and TypeScript. The component's own worker takes the kind of a file from the address of its
 * model, which stays when the file gets another name; this one goes by the name.
 */
// @ts-expect-error the component brings no types for its workers
import { TypeScriptWorker } from 'monaco-editor/languages/features/typescript/ts.worker.js';

const { getScriptKind } = TypeScriptWorker.prototype;
TypeScriptWorker.prototype.getScriptKind = function (address: string): number {
  const name = this.getCompilationSettings().names?.[address]?.[0];
  return getScriptKind.call(this, name ?? address);
};
