/**
 * Files that the workbench makes up itself, so that a page that was asked for can be opened at once, and the
 * tests by which such files, a canned sample site and generic boilerplate are recognised in a reply. A made-up
 * file never takes the place of one that exists.
 */
import { parseJson } from '../../json.ts';
import { isEmbeddedOrIotProjectPrompt } from '../prompt/kinds.ts';
import { basenameToken } from '../prompt/paths.ts';
import { oneOf, phrase, withinLine } from '../prompt/phrases.ts';
import { type FileActionRecord, firstNonEmpty } from './actions.ts';

const MADE_UP: ReadonlySet<unknown> = new Set(['plan_stub', 'explicit_only_stub', 'agent_mature_bootstrap']);

/** Whether the workbench made this file up; whoever applies it must then leave an existing file alone. */
export const isMadeUpFile = (action: FileActionRecord): boolean => MADE_UP.has(action.meta?.source);

/** The question that answers a vague wish. */
export const buildVagueBuildClarificationChatAction = (): FileActionRecord => ({
  type: 'chat',
  text: 'What should we build? Name the product (and stack if you care) — then I’ll start creating the files.',
  meta: { inferred: true, source: 'vague_build_clarification' },
});

const THEMES = [
  {
    asked: phrase('ecommerce|e-commerce|', oneOf('shop, store, cart, product')),
    title: 'Sample Store',
    blurb: 'Ecommerce storefront scaffold — products, cart, and checkout come next.',
  },
  {
    asked: phrase(oneOf('game, gaming, arcade, snake, tetris, pong')),
    title: 'Sample Game',
    blurb: 'Browser game scaffold — wire up canvas controls and score next.',
  },
  {
    asked: /(?:)/,
    title: 'Project page',
    blurb: 'Edit this file to continue building your project.',
  },
];

export function themeForStubPrompt(prompt: string): { title: string; blurb: string } {
  if (isEmbeddedOrIotProjectPrompt(prompt)) {
    return {
      title: 'Greenhouse IoT Monitor',
      blurb: 'IoT dashboard — pair with QAV IDE IoT Monitor → Virtual device.',
    };
  }
  const { title, blurb } = THEMES.find(({ asked }) => asked.test(prompt))!;
  return { title, blurb };
}

/** One small file for each path that does not exist yet; its pages load the style sheet and script among them. */
export function buildMinimalStubCreateActions(
  paths: readonly string[],
  prompt: string,
  exists: (path: string) => boolean,
): FileActionRecord[] {
  const named = paths.map((path) => path.trim()).filter(Boolean);
  const linked = (extension: RegExp, otherwise: string) =>
    named.find((path) => extension.test(path))?.replace(/^.*[/\\]/s, '') ?? otherwise;
  const styles = linked(/\.css$/i, 'styles.css');
  const script = linked(/\.m?js$/i, 'app.js');
  return named
    .filter((path) => !exists(path))
    .map((path) => ({
      type: 'create_file',
      path,
      content: stubContent(basenameToken(path), () => stubPage(prompt, styles, script)),
      meta: { inferred: true, source: 'plan_stub' },
    }));
}

function stubContent(name: string, page: () => string): string {
  if (/\.html?$/.test(name)) return page();
  if (name.endsWith('.css')) return STUB_STYLES;
  if (/\.m?js$/.test(name)) {
    return `document.addEventListener('DOMContentLoaded', () => {\n  console.log(${JSON.stringify(`${name} loaded`)});\n});\n`;
  }
  return `// ${name}\n`;
}

function stubPage(prompt: string, styles: string, script: string): string {
  const { title, blurb } = themeForStubPrompt(prompt);
  return `<!DOCTYPE html>
<html lang="en">
<head>
  <meta charset="UTF-8">
  <meta name="viewport" content="width=device-width, initial-scale=1.0">
  <title>${title}</title>
  <link rel="stylesheet" href="${encodeURIComponent(styles)}">
</head>
<body>
  <main class="wrap">
    <h1>${title}</h1>
    <p>${blurb}</p>
  </main>
  <script src="${encodeURIComponent(script)}"></script>
</body>
</html>
`;
}

const STUB_STYLES = `* {
  box-sizing: border-box;
}

body {
  margin: 0;
  font-family: system-ui, sans-serif;
  background: #0f172a;
  color: #e2e8f0;
}

.wrap {
  max-width: 880px;
  margin: 0 auto;
  padding: 32px 16px;
}
`;

const contentOf = (action: FileActionRecord) => action.content ?? '';
const fileName = (action: FileActionRecord) => basenameToken(firstNonEmpty(action, ['path', 'file']));
export const writesWholeFile = ({ type }: FileActionRecord): boolean =>
  type === 'create_file' || type === 'write_full_file';

const STUB_HEADING =
  /<h1>\s*(?:Starter page|Project page|Sample Store|Sample Game|Greenhouse IoT Monitor)\s*<\/h1>/i;
const STUB_BLURB =
  /Edit this file to continue building your project\.|Ecommerce storefront scaffold|Browser game scaffold|IoT dashboard — pair with QAV IDE/i;

/** Whether a page holds nothing yet that the user could have asked for. */
export const isPlaceholderWebStubContent = (text: string): boolean =>
  !text.trim() ||
  contentLooksLikeCannedStarterWebsite(text) ||
  (STUB_HEADING.test(text) && STUB_BLURB.test(text));

const CANNED_GRADIENT = /linear-gradient\(\s*180deg\s*,\s*#e0f2fe/i;

/** Signs of the canned school site; the parts of a row must all occur. */
const CANNED_SIGNS: readonly (readonly RegExp[])[] = [
  [/<title>\s*Starter Website\s*<\/title>/i],
  [/\bStarter Website\b/i, /\bschool projects\b/i],
  [/\bid=(["'])starterForm\1/i],
  [/Save locally/i, /Project topic/i],
  [/starterForm/i, /Saved: \$\{name\}/i],
  [CANNED_GRADIENT, /Georgia/, /^(?![\s\S]*Your name)/i],
];

export const contentLooksLikeCannedStarterWebsite = (text: string): boolean =>
  CANNED_SIGNS.some((signs) => signs.every((sign) => sign.test(text)));

export function actionLooksLikeCannedStarterWebsite(action: FileActionRecord): boolean {
  if (!writesWholeFile(action)) return false;
  const text = firstNonEmpty(action, ['content', 'new_code']);
  if (contentLooksLikeCannedStarterWebsite(text)) return true;
  const name = fileName(action);
  return (
    (name === 'script.js' && /starterForm|Saved: \$\{name\}/i.test(text)) ||
    (name === 'style.css' && CANNED_GRADIENT.test(text))
  );
}

/** The canned school site must never land in a real product. */
export const stripCannedStarterWebsiteActions = (actions: readonly FileActionRecord[]): FileActionRecord[] =>
  actions.filter((action) => !actionLooksLikeCannedStarterWebsite(action));

export function actionsHaveWebFrontendTrio(actions: readonly FileActionRecord[]): boolean {
  const names = actions.filter(writesWholeFile).map(fileName);
  return [/\.html?$/, /\.css$/, /\.m?js$/].every((kind) => names.some((name) => kind.test(name)));
}

const GENERIC_COPY = phrase(
  oneOf('welcome to'),
  withinLine(50),
  oneOf('project, website, app, awesome'),
  '|',
  oneOf('this is a simple project, getting started, starter page, starter website, starter project'),
);

/** Whether the reply's files are a page, styles and a script that would greet any product alike. */
export function actionsLookLikeGenericBoilerplateScaffold(actions: readonly FileActionRecord[]): boolean {
  const written = actions.filter((action) => writesWholeFile(action) && contentOf(action).trim());
  return actionsHaveWebFrontendTrio(written) && GENERIC_COPY.test(written.map(contentOf).join('\n'));
}

/** Whether a file of the model is worth keeping beside made-up ones. */
export function isKeepableExtraScaffoldFile(action: FileActionRecord): boolean {
  const text = contentOf(action);
  if (!writesWholeFile(action) || isPlaceholderWebStubContent(text)) return false;
  return !fileName(action).endsWith('.json') || parseJson(text) !== undefined;
}

const WEB_FILE = /\.(?:html?|css|m?js)$/i;

export const isWebFile = (path: string): boolean => WEB_FILE.test(path);

/** Whether all of the reply's web files are placeholders, and there is at least one. */
export function fileMutationsLookLikePlaceholderStubs(actions: readonly FileActionRecord[]): boolean {
  const pages = actions.filter((action) => writesWholeFile(action) && isWebFile(fileName(action)));
  return pages.length > 0 && pages.every((action) => isPlaceholderWebStubContent(contentOf(action)));
}
