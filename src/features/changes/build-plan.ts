/**
 * The build plan that stands in for the files of a named product when the agent has only talked about it: a
 * Markdown plan and a short README that points to it. The product's files are the agent's own work, in later
 * turns.
 */

import { promptNeedsAgentBuildWebResearch, promptWantsSimpleStaticSchoolWebsite } from '../prompt/kinds.ts';
import { oneOf, phrase } from '../prompt/phrases.ts';
import type { FileActionRecord } from './actions.ts';

/**
 * The plan action, the README's pointer and the ticked first phase all take the path from here, so
 * they cannot drift apart.
 */
const PLAN_PATH = 'docs/QAV-PLAN.md';

/** The plan and the README, without those that exist; none for a prompt that names no product to research. */
export function buildAgentMatureBuildBootstrapActions(
  prompt: string,
  exists: (path: string) => boolean,
): FileActionRecord[] {
  // Asked before anything is built: an ordinary prompt gets an empty list, not a plan under a
  // fallback title.
  if (!promptNeedsAgentBuildWebResearch(prompt)) return [];
  const create = (path: string, content: string): FileActionRecord => ({
    type: 'create_file',
    path,
    content,
    meta: { inferred: true, source: 'agent_mature_bootstrap' },
  });
  // The empty last entry makes the file end in a line break once the lines are joined.
  const readme = [
    `# ${inferProductTitleFromPrompt(prompt)}`,
    '',
    `See \`${PLAN_PATH}\` for the build plan.`,
    '',
    'QAV Agent will generate unique project files based on your request.',
    'Say **"continue"** or **"implement phase 2"** to start building.',
    '',
  ].join('\n');
  // Each file is checked by itself, so a project that already has a README keeps it and still gets
  // the plan. Both texts are built before the check.
  return [create(PLAN_PATH, buildQavPlanMarkdown(prompt)), create('README.md', readme)].filter(
    (action) => !exists(action.path!),
  );
}

/** The first row whose words all occur gives the title. */
const TITLES: readonly (readonly [title: string, ...words: RegExp[]])[] = [
  ['Sports blog with admin', phrase(oneOf('sports blog, sport blog'))],
  ['Blog admin', phrase(oneOf('admin')), phrase(oneOf('blog'))],
  ['Food delivery app (Zomato-style)', phrase(oneOf('zomato, zomoto'))],
  ['Food delivery app (Swiggy-style)', phrase(oneOf('swiggy'))],
  ['Bus ticket booking app', phrase(oneOf('bus, buses'))],
  ['Airline ticket booking app', phrase(oneOf('airline, flight, flights'))],
  ['Hotel food ordering app', phrase(oneOf('hotel, restaurant')), phrase(oneOf('food, menu, order'))],
];

/**
 * It has no "i" flag and expects text in lower case. The name runs over letters, digits, spaces
 * and hyphens, 2 to 41 characters in all, and so ends at the first punctuation mark.
 */
const MODEL_PRODUCT = /\b(?:clone|copy|mirror|like)\s+(?:of\s+)?([a-z\d][a-z\d\s-]{1,40})/;

/**
 * The table is asked first, then the product that the prompt wants to be like, then a general
 * title. For "Build a clone of Trello app, please" no row fits, the pattern finds "trello app",
 * and the title is "trello", in lower case as it was matched.
 */
export function inferProductTitleFromPrompt(prompt: string): string {
  const text = prompt.trim().toLowerCase();
  // Order matters: "sports blog with admin" fits the first two rows, and only because the narrower
  // one stands first does it win.
  const row = TITLES.find(([, ...words]) => words.every((word) => word.test(text)));
  if (row) return row[0];
  const name = MODEL_PRODUCT.exec(text)?.[1];
  if (name === undefined) return 'Web application';
  // Nothing may be left once the general words are gone: "like app" gives an empty name, hence the
  // last title.
  return name.replace(/\b(?:app|website|site|product)\b/g, '').trim() || 'Product clone';
}

/**
 * A single one of these words is enough to make the prompt one for a product app.
 */
const PRODUCT_WORDS = phrase(
  oneOf(
    `python, flask, django, fastapi, php, laravel, node, express, backend, admin, login, register, registration,
    blog, sports, dashboard, api, database, sqlite, upload, auth`,
  ),
);

/**
 * The school site goes first: a prompt for one that also mentions a login still gives false here.
 */
export const promptWantsProductAppNotSchoolStarter = (prompt: string): boolean =>
  !promptWantsSimpleStaticSchoolWebsite(prompt) && PRODUCT_WORDS.test(prompt);

/**
 * The type of this object is also that of the other plans, so a key added here has to be added to
 * them. The phases leave out the research, which the plan counts as Phase 1.
 */
const PRODUCT_APP = {
  stack:
    'User-specified stack (Python/Flask, admin, blog, or other backend as requested) — do not ship a school Starter Website',
  stackNote:
    'Implement the stack the user named (e.g. Python Flask + SQLite). Do not add a school Starter Website.',
  phases: [
    'Backend (app.py, database, register/login)',
    'Admin UI (register, login, dashboard, content upload)',
    'Public blog/home that matches the product (not a generic starter)',
    'Polish (auth checks, empty states, sample posts)',
  ],
  screensHeading: 'Key screens',
  screens: ['Register', 'Login', 'Admin dashboard (upload/list posts)', 'Public home matching the product'],
  assumptions: [
    "Follow the user's backend (Python/Flask unless they named another)",
    'Homepage must be the product, not "Starter Website"',
  ],
};

/**
 * The note names Phase 4, which is the third entry of the phases, as their numbers start at 2.
 * Whoever moves or adds a phase before it has to change the note as well.
 */
const WEB_APP: typeof PRODUCT_APP = {
  stack: 'Vite + React (upgrade path) — Phase 1 ships a working prototype for this exact product',
  stackNote:
    'Live preview works immediately for HTML phases; run `npm create vite@latest .` when moving to React (Phase 4).',
  phases: [
    'Core UI shell (home, navigation, branding)',
    'Primary user flows (browse → select → cart/checkout or equivalent)',
    'Framework upgrade (Vite + React) if not already on React',
    'Polish (responsive layout, empty states, sample data)',
  ],
  screensHeading: 'Key screens (typical)',
  screens: [
    'Home / discovery',
    'Listing (restaurants, buses, products, etc.)',
    'Detail / menu / seat selection',
    'Cart or booking form',
    'Confirmation',
  ],
  assumptions: ['School/demo scope — mock data, no real payments', 'Backend/API mocked in JS for now'],
};

/**
 * Only the stack differs; a change to the note, phases, screens or assumptions of the web app
 * shows up in school plans too.
 */
const SCHOOL_SITE = { ...WEB_APP, stack: 'HTML + CSS + JavaScript (static school demo)' };

export function buildQavPlanMarkdown(prompt: string): string {
  const title = inferProductTitleFromPrompt(prompt);
  // The first ten characters are year, month and day in UTC, so near midnight the day may not be
  // the user's own.
  const today = new Date().toISOString().slice(0, 10);
  const plan = promptWantsSimpleStaticSchoolWebsite(prompt)
    ? SCHOOL_SITE
    : promptWantsProductAppNotSchoolStarter(prompt)
      ? PRODUCT_APP
      : WEB_APP;
  // Each inner list is one block of the Markdown. Its lines are joined by single line breaks and
  // the blocks by an empty line, so a heading stays directly above its text.
  const sections = [
    [`# QAV Build Plan — ${title}`],
    [`> Generated by QAV Agent on ${today}. Web research was used to shape this plan.`],
    ['## Goal', `Build **${title}** based on: "${prompt.trim()}"`],
    ['## Chosen stack', `- **${plan.stack}**`, `- ${plan.stackNote}`],
    [
      '## Phases',
      `- [x] Phase 1 — Research + this plan (\`${PLAN_PATH}\`)`,
      ...plan.phases.map((phase, i) => `- [ ] Phase ${i + 2} — ${phase}`),
    ],
    [`## ${plan.screensHeading}`, ...plan.screens.map((screen, i) => `${i + 1}. ${screen}`)],
    ['## Assumptions', ...plan.assumptions.map((assumption) => `- ${assumption}`)],
    [
      '## Next agent turn',
      'Say **"continue — implement Phase 2"** or **"continue next phase"** to keep building.',
    ],
  ];
  return `${sections.map((lines) => lines.join('\n')).join('\n\n')}\n`;
}
