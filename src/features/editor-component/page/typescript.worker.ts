/**
 * Checks JavaScript and TypeScript. The component's own worker takes a file to lie at the address of its model, which stays
 * when the file is saved elsewhere or renamed; this one goes by its place. It also reads what open files import, and knows
 * that packages are not there.
 */
import { initialize, TypeScriptWorker, ts } from 'monaco-editor/languages/features/typescript/ts.worker.js';
import { escapePattern } from '../../../text.ts';
import { outermost } from '../outermost.ts';
import { aliasesFor, aliasSettings, forgetAliases } from './aliases.ts';
import { findInPackages, forgetPackages, packageFiles } from './packages.ts';
import type { Imports, Place, TextKind } from './scripts.ts';

const { typescript } = ts;

/**
 * The texts of files that open ones import, as the page gives them; undefined where it has found no file. Of one that is open
 * itself the component has the text.
 */
const closed = new Map<string, { readonly text: string | undefined; readonly version: number }>();

let versions = 0;
let hasOtherTexts = false;

/** Files that hold a name whose uses are looked for: until they are found, these count as if they were open. */
let looked: readonly string[] = [];

/** What open files import themselves is always read, what stands behind that only until there are so many letters. */
const MOST_LETTERS = 1_000_000;

const IS_SCRIPT = /^(?!.*\/node_modules\/).*\.[cm]?[jt]sx?$/;

function importsOf(program: Program, address: string): Resolution[] {
  const file = program.getSourceFile(address);
  const names = file?.imports ?? [];
  return names.flatMap((name) => program.getResolvedModuleFromModuleSpecifier(name, file!) ?? []);
}

/** What only a missing project causes: unknown modules, types and globals. */
const PROJECT_ERRORS = [2307, 2503, 2580, 2582, 2584, 2591, 2593, 2688, 2732, 2792, 2875, 6053, 7016, 7026];

/** Types that "may be inferred from usage": those of a package's functions are missing, and each parameter would be marked. */
const isGuess = ({ code }: { code: number }) => code >= 7043 && code <= 7050;

/**
 * Where a script is broken, the compiler takes the pieces for what only TypeScript has; its other words then say what
 * is wrong.
 */
const TYPESCRIPT_ONLY = 8000;

/** What a name can belong to that other files reach without it. */
const MEMBER = /^(property|method|getter|setter|accessor)$/;

const { SyntaxKind } = typescript;

const SENTENCES = [
  SyntaxKind.JsxText,
  SyntaxKind.NoSubstitutionTemplateLiteral,
  SyntaxKind.TemplateHead,
  SyntaxKind.TemplateMiddle,
  SyntaxKind.TemplateTail,
];

const { JsxElement, JsxSelfClosingElement, JsxFragment } = SyntaxKind;

const NAMES = [
  typescript.ClassificationType.identifier,
  typescript.ClassificationType.jsxOpenTagName,
  typescript.ClassificationType.jsxCloseTagName,
  typescript.ClassificationType.jsxSelfClosingTagName,
];

/** Behind the compiler's own numbers. */
const CALL = 26;

class ScriptWorker extends TypeScriptWorker {
  declare readFile: (address: string) => string | undefined;

  placeOf(address: string): string {
    return this.getCompilationSettings().places?.[address]?.[0] ?? address;
  }

  /** Undefined where only a file has been that lies elsewhere now. */
  addressAt(place: string): string | undefined {
    const { places = {} } = this.getCompilationSettings();
    const moved = Object.keys(places).find((address) => places[address][0] === place);
    return moved ?? (places[place] ? undefined : place);
  }

  fileExists(place: string): boolean {
    const address = this.addressAt(place);
    return address !== undefined && super.fileExists(address);
  }

  getScriptKind(address: string): number {
    const [, ending = this.getCompilationSettings().plain] =
      /\.[cm]?([jt]sx?)$/.exec(this.placeOf(address)) ?? [];
    return super.getScriptKind(`.${ending}`);
  }

  _getScriptText(address: string): string | undefined {
    return super._getScriptText(address) ?? closed.get(address)?.text;
  }

  getScriptVersion(address: string): string {
    return super.getScriptVersion(address) || `closed ${closed.get(address)?.version}`;
  }

  directoryExists(address: string): boolean {
    return !address.includes('/node_modules');
  }

  hasInvalidatedResolutions(): boolean {
    return hasOtherTexts;
  }

  async takeTexts(texts: readonly (readonly [string, string?])[]): Promise<void> {
    for (const [address, text] of texts) {
      const before = closed.get(address);
      if (before?.text !== text) hasOtherTexts = true;
      else if (before) continue;
      closed.set(address, { text, version: ++versions });
    }
    if (hasOtherTexts) {
      forgetAliases();
      forgetPackages();
    }
    this._languageService.getProgram();
    hasOtherTexts = false;
  }

  resolveModuleNameLiterals(
    names: readonly { readonly text: string }[],
    from: string,
    _: unknown,
    options: object,
  ): Resolution[] {
    const place = this.placeOf(from);
    const all = { ...options, ...aliasesFor(place, this) };
    return names.map(({ text }) => {
      const near: Resolution = typescript.resolveModuleName(text, place, all, this);
      const found = near.resolvedModule ? near : (findInPackages(text, place, all, this) ?? near);
      const { resolvedModule: file } = found;
      if (!file) return found;
      return {
        ...found,
        resolvedModule: { ...file, resolvedFileName: this.addressAt(file.resolvedFileName)! },
      };
    });
  }

  async lookThrough(places: readonly string[]): Promise<void> {
    looked = places.flatMap((place) => this.addressAt(place) ?? []);
  }

  getScriptFileNames(): string[] {
    return [...new Set<string>([...super.getScriptFileNames(), ...looked])];
  }

  async imports({ isAnew = false, packages = [] as readonly string[] } = {}): Promise<Imports> {
    packageFiles.clear();
    for (const address of packages) packageFiles.add(address);
    for (const [address, { text }] of closed) if (isAnew && text === undefined) closed.delete(address);
    const program: Program = this._languageService.getProgram();
    const letters = [...closed.values()].reduce((sum, { text = '' }) => sum + text.length, 0);
    const places = new Set([
      ...aliasSettings,
      ...packageFiles,
      ...looked.filter((one) => !this._getModel(one)),
    ]);
    const reached = new Set<string>(this.getScriptFileNames());
    const open: number = super.getScriptFileNames().length;
    let at = 0;
    for (const address of reached) {
      const mayRead = at++ < open || letters < MOST_LETTERS;
      for (const { resolvedModule, failedLookupLocations = [] } of importsOf(program, address)) {
        if (resolvedModule) reached.add(resolvedModule.resolvedFileName);
        else if (mayRead)
          for (const place of failedLookupLocations) if (IS_SCRIPT.test(place)) places.add(place);
      }
    }
    for (const address of closed.keys())
      if (!reached.has(address) && !places.has(address)) closed.delete(address);
    return { unknown: [...places].filter((place) => !closed.has(place)), known: [...closed.keys()] };
  }

  /** The component would leave out those in files that are not open. Its own libraries cannot be opened. */
  async definitions(address: string, at: number): Promise<Place[]> {
    return this.placesOf(this._languageService.getDefinitionAtPosition(address, at));
  }

  async references(address: string, at: number): Promise<Place[]> {
    const service = this._languageService;
    const uses: Definition[] = service.getReferencesAtPosition(address, at) ?? [];
    const isUse = ({ fileName, textSpan: { start } }: Definition) =>
      uses.some((use) => use.fileName === fileName && use.textSpan.start === start);
    // From `module.exports = { name }` no way leads to who loads it, only back.
    const here = uses.find(({ fileName }) => fileName === address);
    for (const fileName of here ? looked : []) {
      const { start, length } = here!.textSpan;
      const name = escapePattern(this._getScriptText(address)!.slice(start, start + length));
      const whole = RegExp(`(?<![\\p{ID_Continue}$])${name}(?![\\p{ID_Continue}$])`, 'gu');
      for (const { index } of (this._getScriptText(fileName) ?? '').matchAll(whole)) {
        const use = { ...here!, fileName, textSpan: { start: index, length } };
        if (!isUse(use) && service.getDefinitionAtPosition(fileName, index)?.some(isUse)) uses.push(use);
      }
    }
    const places = this.placesOf(uses);
    looked = [];
    return places;
  }

  placesOf(found: readonly Definition[] = []): Place[] {
    return found.flatMap(({ fileName, kind, textSpan: { start, length } }) => {
      if (!this._getModel(fileName) && !closed.has(fileName)) return [];
      const file: SourceFile = this._languageService.getProgram().getSourceFile(fileName);
      const { line, character } = file.getLineAndCharacterOfPosition(start);
      const range = {
        startLineNumber: line + 1,
        startColumn: character + 1,
        endLineNumber: line + 1,
        endColumn: character + length + 1,
      };
      return { address: fileName, range, isImport: kind === 'alias' };
    });
  }

  /**
   * A name changes in the open files alone. Scripts that import nothing share their names, as those of one page do: those in a folder
   * beside are another page's.
   */
  async findRenameLocations(from: string, ...how: unknown[]) {
    const found: Definition[] | undefined = await super.findRenameLocations(from, ...how);
    const program: Program = this._languageService.getProgram();
    const isModule = (address: string) =>
      program.getSourceFile(address)!.externalModuleIndicator !== undefined;
    const folderOf = (address: string) => this.placeOf(address).replace(/[^/]*$/, '');
    const isOfPage = (other: string) =>
      isModule(from) ||
      isModule(other) ||
      folderOf(other).startsWith(folderOf(from)) ||
      folderOf(from).startsWith(folderOf(other));
    return found?.filter(({ fileName }) => this._getModel(fileName) && isOfPage(fileName));
  }

  /**
   * The component would mend what stands at the cursor in place of what is marked there: of an unused name the whole import went.
   * What a fix changes in other files it would write into the one at hand.
   */
  async getCodeFixesAtPosition(
    address: string,
    from: number,
    to: number,
    codes: readonly number[],
    format: object,
  ) {
    // The component asks wherever the cursor rests: without a mark there, the whole file would be checked for nothing.
    if (!codes.length) return [];
    const { _languageService: service } = this;
    const all: Mark[] = [
      ...service.getSyntacticDiagnostics(address),
      ...service.getSemanticDiagnostics(address),
      ...service.getSuggestionDiagnostics(address),
    ];
    const here = all.filter(
      ({ code, start, length }) => codes.includes(code) && start <= to && from <= start + length,
    );
    const asked = here.map(({ code, start, length }) =>
      super.getCodeFixesAtPosition(address, start, start + length, [code], format),
    );
    const fixes: { changes: Pick<Definition, 'fileName'>[] }[] = (await Promise.all(asked)).flat();
    return fixes.filter(({ changes }) => changes.every(({ fileName }) => fileName === address));
  }

  /**
   * Only names: a file opens with the cursor at a keyword, and all of its "export" would be marked. Without an answer the component
   * marks equal words.
   */
  async getDocumentHighlights(...asked: unknown[]) {
    const found: { highlightSpans: { kind: string }[] }[] | undefined = await super.getDocumentHighlights(
      ...asked,
    );
    return found?.filter(({ highlightSpans }) => highlightSpans[0]?.kind !== 'none') ?? [];
  }

  /**
   * Where something is missing, other types are guesses: such a file is held to its syntax alone. So is one that imports files
   * which are not open, as these may lack something, and one that only declares what stands elsewhere.
   */
  async getSemanticDiagnostics(address: string) {
    if (address.endsWith('.d.ts')) return [];
    const imported = importsOf(this._languageService.getProgram(), address);
    const isOpen = ({ resolvedModule }: Resolution) =>
      !resolvedModule || this._getModel(resolvedModule.resolvedFileName);
    if (!imported.every(isOpen)) return [];
    const errors: { code: number }[] = await super.getSemanticDiagnostics(address);
    return errors.some(({ code }) => PROJECT_ERRORS.includes(code)) ? [] : errors;
  }

  async getSuggestionDiagnostics(address: string) {
    const hints: { code: number }[] = await super.getSuggestionDiagnostics(address);
    return hints.filter((hint) => !isGuess(hint));
  }

  async getSyntacticDiagnostics(address: string) {
    const errors: { code: number }[] = await super.getSyntacticDiagnostics(address);
    const broken = errors.filter(({ code }) => code < TYPESCRIPT_ONLY);
    return broken.length ? broken : errors;
  }

  async getNavigationTree(address: string) {
    const tree = await super.getNavigationTree(address);
    return tree && outermost([tree], 'childItems')[0];
  }

  /** Whether a name means something within one function alone: its parameter, or what is declared in it. */
  async isWithinFunction(address: string, at: number): Promise<boolean> {
    const [found] = this._languageService.getDefinitionAtPosition(address, at) ?? [];
    if (!found || MEMBER.test(found.kind)) return false;
    const { start } = found.textSpan;
    const isIn = (node: SyntaxNode): boolean =>
      node.pos <= start &&
      start < node.end &&
      ((node.parameters !== undefined && node.name?.getStart() !== start) ||
        node.forEachChild(isIn) === true);
    return isIn(this._languageService.getProgram().getSourceFile(found.fileName));
  }

  async textKindAt(address: string, at: number): Promise<TextKind> {
    const isAround = (node: SyntaxNode) => node.pos < at && at <= node.end;
    let node: SyntaxNode | undefined = this._languageService.getProgram().getSourceFile(address);
    for (
      let inner = node;
      inner;
      inner = node.forEachChild((child) => (isAround(child) ? child : undefined))
    ) {
      node = inner;
    }
    if (!node) return 'code';
    if (SENTENCES.includes(node.kind)) return 'sentence';
    if (node.kind !== SyntaxKind.StringLiteral) return 'code';
    return /\s/.test(this._getScriptText(address)!.slice(node.getStart(), at)) ? 'sentence' : 'string';
  }

  async wordsInTags(address: string, begin: number, end: number): Promise<number[]> {
    const service = this._languageService;
    const file: SourceFile | undefined = service.getProgram().getSourceFile(address);
    if (!file) return [];
    const words: number[] = [];
    let last = { line: 0, character: 0 };
    const add = (from: number, length: number, kind: number) => {
      // None of them goes on in the next line.
      for (const { index, 0: word } of file.text.slice(from, from + length).matchAll(/\S.*/g)) {
        const place = file.getLineAndCharacterOfPosition(from + index);
        const down = place.line - last.line;
        const isType = NAMES.includes(kind) && /^[A-Z]/.test(word);
        const isCalled = kind === NAMES[0] && file.text[from + index + word.length] === '(';
        const colour = isType ? typescript.ClassificationType.className : isCalled ? CALL : kind;
        words.push(down, place.character - (down ? 0 : last.character), word.length, colour, 0);
        last = place;
      }
    };
    const visit = (node: SyntaxNode): void => {
      if (node.end < begin || node.pos > end) return;
      if (![JsxElement, JsxSelfClosingElement, JsxFragment].includes(node.kind))
        return node.forEachChild(visit);
      const [from, to] = [Math.max(node.getStart(), begin), Math.min(node.end, end)];
      const { spans } = service.getEncodedSyntacticClassifications(address, {
        start: from,
        length: to - from,
      });
      // Some words around them come along.
      for (let at = 0; at < spans.length; at += 3)
        if (spans[at] >= from && spans[at] < to) add(spans[at], spans[at + 1], spans[at + 2]);
    };
    visit(file);
    return words;
  }
}

export const startScriptWorker = (context: object, data: object): ScriptWorker =>
  Reflect.construct(ScriptWorker, [context, data]);
self.onmessage = () => initialize(startScriptWorker);

interface Mark {
  readonly code: number;
  readonly start: number;
  readonly length: number;
}

interface Definition {
  readonly fileName: string;
  readonly kind: string;
  readonly textSpan: { readonly start: number; readonly length: number };
}

/** What an import leads to, or else where it was looked for. */
interface Resolution {
  readonly resolvedModule?: { readonly resolvedFileName: string };
  readonly failedLookupLocations?: readonly string[];
}

interface Program {
  getSourceFile(address: string): SourceFile | undefined;
  getResolvedModuleFromModuleSpecifier(name: SyntaxNode, file: SourceFile): Resolution | undefined;
}

interface SourceFile extends SyntaxNode {
  readonly text: string;
  readonly imports?: readonly SyntaxNode[];
  /** What makes it more than a plain script. */
  readonly externalModuleIndicator?: unknown;
  getLineAndCharacterOfPosition(at: number): { readonly line: number; readonly character: number };
}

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
