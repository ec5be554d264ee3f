/**
 * What kind of request a prompt is: small talk, a question, work on files, the next step of an earlier build,
 * a wish too vague to act on, or something that needs facts from the web first.
 */

import { promptHasWebMention } from './mentions.ts';
import { extractExplicitFilePathsFromText } from './named-files.ts';
import { oneOf, oneOfExactly, phrase, withinLine } from './phrases.ts';
import {
  isShellObservationPromptText,
  promptForbidsFileMutationText,
  promptModifiesNamedFiles,
} from './scope.ts';

/** What was said before, against which "yes" and "continue" are read. */
export interface ChatContext {
  /** The newest entry first. */
  history: readonly { prompt?: string; response?: string }[];
  /** The prompt of the current or last run. */
  lastPrompt: string;
}

const NO_CHAT: ChatContext = { history: [], lastPrompt: '' };

// ── Small talk, questions, tasks ────────────────────────────────────────────────────────────────────────────

const TASK_VERBS =
  'create, build, generate, scaffold, make, fix, refactor, implement, add, delete, write, apply, install, change, replace, update, modify, edit, remove';
const TASK_VERB = phrase(oneOf(TASK_VERBS));
const EDIT_VERB = phrase(oneOf(`${TASK_VERBS}, deploy`));
const TASK_TOPIC = phrase(
  oneOf(
    'file, files, folder, project, code, html, css, javascript, typescript, php, component, button, text, title, heading, label, copy',
  ),
);
const NO_SMALL_TALK = phrase(
  oneOf(
    'create, build, generate, scaffold, make, fix, refactor, implement, add, delete, write, apply, install, run, deploy, file, files, folder, project, code, html, css, javascript, typescript, php, ecommerce, shop, store, app, website',
  ),
);
const GREETING = phrase(
  '^(?:',
  [
    oneOf('good morning, good afternoon, good evening, good night, good day, gm, gn'),
    oneOf("namaste, salaam, shalom, welcome, merry christmas, seasons greetings, season's greetings"),
    oneOf(
      'happy birthday, happy new year, happy diwali, happy holi, happy pongal, happy eid, happy anniversary',
    ),
    `have\\s+a\\s+${oneOf('nice, good, great, wonderful')}\\s+${oneOf('day, evening, weekend, night')}`,
  ].join('|'),
  ')',
);
const SHORT_REPLY = phrase(
  '^',
  oneOf(
    "hi, hello, hey, hiya, yo, sup, howdy, greetings, thanks, thx, ok, okay, yes, no, bye, goodbye, thank you, how are you, whats up, what's up, nice to meet you, nice to see you",
  ),
  '(?:\\s+\\w{1,24}){0,3}$',
);
const HELLO = phrase('^', oneOf('hi, hello, hey'));
const QUESTION_OPENER = phrase(
  '^',
  oneOf('what, which, why, how, should, can, could, do, does, is, are, who, where, when, would, will'),
);

/** Whether the prompt is a greeting, thanks or other small talk. */
export function isSimpleConversationalPrompt(prompt: string, chat = NO_CHAT): boolean {
  const trimmed = prompt.trim();
  if (!trimmed || trimmed.length > 120 || isBuildContinuationPrompt(trimmed, chat)) return false;
  const text = trimmed.replace(/[!?.,:;]+$/, '').trim();
  const words = text.split(/\s+/).length;
  if (words > 10 || NO_SMALL_TALK.test(text)) return false;
  return GREETING.test(text) || SHORT_REPLY.test(text) || (words <= 3 && HELLO.test(text));
}

/** Whether the prompt is a short question that asks for no change. */
export function isQuestionOnlyPrompt(prompt: string, chat = NO_CHAT): boolean {
  const text = prompt.trim();
  if (!text || text.length > 220 || isBuildContinuationPrompt(text, chat)) return false;
  if (isSimpleConversationalPrompt(text, chat)) return false;
  if (EDIT_VERB.test(text) && !promptForbidsFileMutationText(text)) return false;
  return text.endsWith('?') || QUESTION_OPENER.test(text);
}

/** Whether an answer in words is all that the prompt asks for. */
export const isChatOnlyPrompt = (prompt: string, chat = NO_CHAT): boolean =>
  isSimpleConversationalPrompt(prompt, chat) || isQuestionOnlyPrompt(prompt, chat);

/** Whether the agent should carry out the prompt on files. */
export function isAgentTaskPrompt(prompt: string, chat = NO_CHAT): boolean {
  if (isBuildContinuationPrompt(prompt, chat)) return true;
  if (isChatOnlyPrompt(prompt, chat) || isVagueGreenfieldBuildPrompt(prompt)) return false;
  if (isShellObservationPromptText(prompt) || promptForbidsFileMutationText(prompt)) return false;
  return TASK_VERB.test(prompt) || TASK_TOPIC.test(prompt);
}

// ── The next step of an earlier build ───────────────────────────────────────────────────────────────────────

const CONTINUATION = phrase(
  `(?:\\bphase\\s*\\d+\\b|${oneOf('implement phase, start building, start build, start phase, build first, continue, next phase, keep building, start coding')})`,
);
const AFFIRMATION = phrase(
  '^',
  oneOf('yes, yep, yeah, ok, okay, sure, please, go ahead, do it, proceed'),
  '(?:\\s+please)?[!?.]*$',
);

/** Whether the prompt goes on with a build that the chat is about. */
export function isBuildContinuationPrompt(prompt: string, chat = NO_CHAT): boolean {
  return (
    CONTINUATION.test(prompt) || (AFFIRMATION.test(prompt.trim()) && recentChatHasActiveBuildContext(chat))
  );
}

const BUILD_CONTEXT = [
  /qav-plan\.md|docs\/qav-plan|build plan|scaffolding|implement phase|phase\s*\d/i,
  phrase(oneOf('build, create, clone, scaffold'), withinLine(80), oneOf('app, website, site, project')),
  phrase(oneOf('bus, redbus, abhibus, zomato, swiggy, booking, ecommerce, ticket')),
];

/** Whether the last few turns were about a build or its plan. */
export function recentChatHasActiveBuildContext({ history, lastPrompt }: ChatContext): boolean {
  const recent = history.slice(0, 8).flatMap(({ prompt = '', response = '' }) => [prompt, response]);
  const text = [...recent, lastPrompt].join('\n');
  return BUILD_CONTEXT.some((sign) => sign.test(text));
}

/** The prompt to build from: a bare "continue" gets the goal that the chat named before. */
export function resolveBuildContextPrompt(prompt: string, chat: ChatContext): string {
  const current = prompt.trim();
  if (!isBuildContinuationPrompt(current, chat) && promptNeedsAgentBuildWebResearch(current)) return current;

  const goal = chat.history
    .map((entry) => entry.prompt?.trim() ?? '')
    .find(
      (earlier) =>
        earlier &&
        !isBuildContinuationPrompt(earlier, chat) &&
        !isSimpleConversationalPrompt(earlier, chat) &&
        (promptNeedsAgentBuildWebResearch(earlier) ||
          isExplicitFileCreationPrompt(earlier, chat) ||
          isAgentTaskPrompt(earlier, chat)),
    );
  if (goal) {
    return `${goal}\n\nUser follow-up: ${current || 'Continue the next build phase and create the files now.'}`;
  }
  const next =
    'Continue the active QAV build: implement the next incomplete phase with real project files now.';
  return current ? `${current}\n\n${next} Do not ask which phase — start coding.` : next;
}

// ── What is to be built ─────────────────────────────────────────────────────────────────────────────────────

const MAKE = oneOf('create, build, generate, scaffold, make');
const MAKE_VERB = phrase(MAKE);
const GENERIC_TARGET = phrase(oneOf('project, app, website, site, something'));
/** Any of these tells enough of a wish to start on it. */
const SPECIFIC = phrase(
  oneOf(
    [
      'clone, mirror, copy of, similar to, like',
      'zomato, swiggy, amazon, flipkart, uber, ola, netflix, spotify, instagram, whatsapp',
      'food, delivery, ecommerce, e-commerce, bus, airline, flight, hotel, restaurant, portfolio, todo, blog, chat',
      'dashboard, crm, erp, inventory, payroll, booking, marketplace, store, shop, game, iot',
      'html, css, javascript, react, vue, angular, next.js, nextjs, laravel, python, flask, django, node, express',
      'vite, typescript',
      'with, using, for, named, called',
      'login, signup, payment, cart, menu, admin, api, database, auth',
    ].join(', '),
  ),
);

/** Whether the prompt wishes for "an app" without saying which, so that the agent has to ask. */
export function isVagueGreenfieldBuildPrompt(prompt: string): boolean {
  const text = prompt.trim();
  if (text.length > 140 || !MAKE_VERB.test(text) || !GENERIC_TARGET.test(text)) return false;
  return (
    !SPECIFIC.test(text) && text.split(/\s+/).length < 9 && !extractExplicitFilePathsFromText(text).length
  );
}

const NEW_FILES = /\b\d+\s+new\s+files?\b|\bnew\s+files?\s+only\b/i;
const KEEP_EXISTING = phrase(oneOf('do not modify any existing file, do not modify any existing files'));
const CREATE_OR_ADD = phrase(oneOf('create, add'));
const NUMBERED_ITEM = /^[^\S\r\n]*\d+\)/m;
const ITEM_TOPIC = phrase(oneOf('file, python, readme, main, helper'));

/** Whether the prompt asks for a set of new files that it describes itself. */
export const promptIsExplicitNewFileScaffold = (prompt: string): boolean =>
  NEW_FILES.test(prompt) ||
  (KEEP_EXISTING.test(prompt) && CREATE_OR_ADD.test(prompt)) ||
  (NUMBERED_ITEM.test(prompt) && ITEM_TOPIC.test(prompt));

const EMBEDDED = phrase(
  oneOfExactly(
    'iot, esp32, esp8266, arduino, firmware, serial monitor, bme280, greenhouse, embedded, mcu, usb serial, virtual device, sensor node',
  ),
);

/** Whether the prompt is about a device rather than a site or an app. */
export const isEmbeddedOrIotProjectPrompt = (prompt: string): boolean => EMBEDDED.test(prompt);

const MORE_THAN_STATIC = phrase(
  oneOf(
    'clone, mirror, copy of, react, next.js, nextjs, vue, nuxt, svelte, angular, laravel, django, flask, fastapi, python, backend, admin, login, register, blog, fullstack, full-stack, production',
  ),
);
const STATIC_STACK = ['html', 'css', 'js, javascript'].map((name) => phrase(oneOf(name)));
const FOR_LEARNERS = phrase(oneOf('simple, sample, school, static, beginner, basic, cbse'));

/** Whether the prompt asks for a simple site of HTML, CSS and a script, as pupils make it. */
export const promptWantsSimpleStaticSchoolWebsite = (prompt: string): boolean =>
  !MORE_THAN_STATIC.test(prompt) && [...STATIC_STACK, FOR_LEARNERS].every((part) => part.test(prompt));

const PRODUCTS = [
  phrase(oneOf('clone, mirror, copy of, similar to')),
  phrase('\\blike\\b', withinLine(40), oneOf('app, website, site, product, clone')),
  phrase(
    MAKE,
    withinLine(120),
    oneOf('app, website, site, project, product, system, platform, saas, dashboard, blog, admin, backend'),
  ),
];

/** Whether the prompt asks for a product that the agent should look up and plan before it builds. */
export function promptNeedsAgentBuildWebResearch(prompt: string): boolean {
  if (isVagueGreenfieldBuildPrompt(prompt) || promptIsExplicitNewFileScaffold(prompt)) return false;
  if (isEmbeddedOrIotProjectPrompt(prompt) || promptWantsSimpleStaticSchoolWebsite(prompt)) return false;
  return PRODUCTS.some((product) => product.test(prompt));
}

const CREATING_ACTION = phrase(oneOf('create_file, write_full_file, create_multiple_files'));
const FILE_VERB = phrase(oneOf('create, write, add, generate, scaffold'));
const BUILD_WORD = phrase(
  oneOf('create, build, generate, scaffold, make, add, clone, mirror, implement, phase, continue'),
);
const ARTIFACT = phrase(
  oneOf(
    'project, website, site, app, file, files, folder, sample, ui, homepage, phase, html, css, javascript, js, ecommerce, e-commerce, shop, store, booking, bus',
  ),
);

/** Whether the prompt asks for new files, named or not. */
export function isExplicitFileCreationPrompt(prompt: string, chat = NO_CHAT): boolean {
  if (isBuildContinuationPrompt(prompt, chat)) return true;
  if (isSimpleConversationalPrompt(prompt, chat) || isVagueGreenfieldBuildPrompt(prompt)) return false;
  if (promptNeedsAgentBuildWebResearch(prompt)) return true;
  const paths = extractExplicitFilePathsFromText(prompt);
  if (paths.length && CREATING_ACTION.test(prompt)) return true;
  if (paths.length && FILE_VERB.test(prompt) && !promptModifiesNamedFiles(prompt, paths)) return true;
  return BUILD_WORD.test(prompt) && ARTIFACT.test(prompt);
}

// ── Facts from the web ──────────────────────────────────────────────────────────────────────────────────────

const PACKAGE_FAILURE = phrase(
  '(?:\\bpeer\\s*dependenc|\\bpeerdep|',
  oneOfExactly(
    [
      'erresolve, etarget, eneedupdate, enoent, could not resolve, unable to resolve, no matching version',
      'version not found, incompatible peer, conflicting peer, module not found, cannot find module',
      "can't resolve, cant resolve, npm err, yarn error, pnpm err, pnpm error, bun error",
      'composer.json, package-lock.json, yarn.lock, pnpm-lock, requirements.txt',
    ].join(', '),
  ),
  ')',
);
const PACKAGE_WORD = phrase(
  '(?:\\bdevdependenc|',
  oneOf(
    'version, versions, dependency, dependencies, package, packages, npm, npx, yarn, pnpm, bun, composer, pip, package.json, node_modules',
  ),
  ')',
);
const PROBLEM = phrase(
  oneOfExactly(
    [
      'fix, repair, resolve, update, upgrade, install, mismatch, missing, wrong, outdated, compatible',
      'compatibility, break, breaks, breaking, broken, error, fail, failed, failure, conflict, conflicts',
      "doesn't work, doesnt work, does not work, not working",
    ].join(', '),
  ),
);

/** Whether the prompt is about trouble with a package or its version. */
export const promptNeedsPackageVersionWebAssist = (prompt: string): boolean =>
  PACKAGE_FAILURE.test(prompt) || (PACKAGE_WORD.test(prompt) && PROBLEM.test(prompt));

const NEWEST = [
  phrase(
    oneOf('latest, current, newest'),
    withinLine(40),
    oneOf('version, release, released, changelog, npm, pkg, package'),
  ),
  phrase(oneOf('version, release'), withinLine(20), oneOf('now, today, currently')),
];

/** Whether the prompt needs to know what is released at the moment. */
export const promptNeedsLiveWebFacts = (prompt: string): boolean =>
  promptNeedsPackageVersionWebAssist(prompt) ||
  (!EDIT_VERB.test(prompt) && NEWEST.some((question) => question.test(prompt)));

/** Whether the web should be searched before the prompt is answered. */
export const promptWantsWebSearch = (prompt: string): boolean =>
  promptHasWebMention(prompt) || promptNeedsLiveWebFacts(prompt) || promptNeedsAgentBuildWebResearch(prompt);
