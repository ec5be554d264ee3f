/**
 * Checks JavaScript and TypeScript. The component's own worker takes the kind of a file from the address of its
 * model, which stays when the file gets another name; this one goes by the name. It also knows that the files beside
 * it are not there.
 */
// @ts-expect-error the component brings no types for its workers
import { TypeScriptWorker, ts } from 'monaco-editor/languages/features/typescript/ts.worker.js';
import { outermost } from '../outermost.ts';
import type { TextKind } from './scripts.ts';

const { getScriptKind } = TypeScriptWorker.prototype;
TypeScriptWorker.prototype.getScriptKind = function (address: string): number {
  const name = this.getCompilationSettings().names?.[address]?.[0];
  return getScriptKind.call(this, name ?? address);
};

/** What only a missing project causes: unknown modules, types and globals. */
const PROJECT_ERRORS = [2307, 2503, 2580, 2582, 2584, 2591, 2593, 2688, 2732, 2792, 2875, 6053, 7016, 7026];

/**
 * Where something is missing, other types are guesses: such a file is held to its syntax alone. So is one that only
 * declares what stands elsewhere.
 */
const { getSemanticDiagnostics } = TypeScriptWorker.prototype;
TypeScriptWorker.prototype.getSemanticDiagnostics = async function (address: string): Promise<unknown[]> {
  if (address.endsWith('.d.ts')) return [];
  const errors: { code: number }[] = await getSemanticDiagnostics.call(this, address);
  return errors.some(({ code }) => PROJECT_ERRORS.includes(code)) ? [] : errors;
};

/**
 * Where a script is broken, the compiler takes the pieces for what only TypeScript has; its other words then say what
 * is wrong.
 */
const TYPESCRIPT_ONLY = 8000;
const { getSyntacticDiagnostics } = TypeScriptWorker.prototype;
TypeScriptWorker.prototype.getSyntacticDiagnostics = async function (address: string): Promise<unknown[]> {
  const errors: { code: number }[] = await getSyntacticDiagnostics.call(this, address);
  const broken = errors.filter(({ code }) => code < TYPESCRIPT_ONLY);
  return broken.length ? broken : errors;
};

const { getNavigationTree } = TypeScriptWorker.prototype;
TypeScriptWorker.prototype.getNavigationTree = async function (address: string): Promise<unknown> {
  const tree = await getNavigationTree.call(this, address);
  return tree && outermost([tree], 'childItems')[0];
};

/** What a name can belong to that other files reach without it. */
const MEMBER = /^(property|method|getter|setter|accessor)$/;

/** Whether a name means something within one function alone: its parameter, or what is declared in it. */
TypeScriptWorker.prototype.isWithinFunction = async function (address: string, at: number): Promise<boolean> {
  const [found] = this._languageService.getDefinitionAtPosition(address, at) ?? [];
  if (!found || MEMBER.test(found.kind)) return false;
  const { start } = found.textSpan;
  const isIn = (node: SyntaxNode): boolean =>
    node.pos <= start &&
    start < node.end &&
    ((node.parameters !== undefined && node.name?.getStart() !== start) || node.forEachChild(isIn) === true);
  return isIn(this._languageService.getProgram().getSourceFile(found.fileName));
};

const { SyntaxKind } = ts.typescript;
const SENTENCES = [
  SyntaxKind.JsxText,
  SyntaxKind.NoSubstitutionTemplateLiteral,
  SyntaxKind.TemplateHead,
  SyntaxKind.TemplateMiddle,
  SyntaxKind.TemplateTail,
];

TypeScriptWorker.prototype.textKindAt = async function (address: string, at: number): Promise<TextKind> {
  const isAround = (node: SyntaxNode) => node.pos < at && at <= node.end;
  let node: SyntaxNode | undefined = this._languageService.getProgram().getSourceFile(address);
  for (let inner = node; inner; inner = node.forEachChild((child) => (isAround(child) ? child : undefined))) {
    node = inner;
  }
  if (!node) return 'code';
  if (SENTENCES.includes(node.kind)) return 'sentence';
  return node.kind === SyntaxKind.StringLiteral ? 'string' : 'code';
};

interface SyntaxNode {
  readonly kind: number;
  readonly pos: number;
  readonly end: number;
  readonly name?: SyntaxNode;
  /** Of functions alone. */
  readonly parameters?: unknown;
  getStart(): number;
  forEachChild<Found>(look: (child: SyntaxNode) => Found | undefined): Found | undefined;
}
