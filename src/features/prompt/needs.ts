/** What a prompt needs beyond the folder: a product to be named or looked up first, facts from the web. */

import { promptHasWebMention } from './mentions.ts';
import { oneOf, oneOfExactly, phrase, withinLine } from './phrases.ts';

// ── What is to be built ─────────────────────────────────────────────────────────────────────────────────────

const VAGUE_BUILD =
  /^\W*(?:(?:hi|hello|hey|please|pls|can you|could you|i want(?: you)? to|i'd like to|let's|lets|help me)\W+)*(?:create|build|generate|scaffold|make|start|code|develop)(?:\s+(?:me|us|an?|the|my|our|some|new|small|simple|nice|cool|good|great|little|whole|complete|full))*\s+(?:project|app|application|website|web ?site|site|something|program|software)(?:\s+(?:for me|please|pls))?\W*$/i;

/** Whether the whole prompt wishes for "an app" without a word about which. */
export const isVagueBuild = (prompt: string): boolean => VAGUE_BUILD.test(prompt.slice(0, 200));

const MAKE = oneOf('create, build, generate, scaffold, make');
const NEW_FILES = /\b\d+\s+new\s+files?\b|\bnew\s+files?\s+only\b/i;
const KEEP_EXISTING = phrase(oneOf('do not modify any existing file, do not modify any existing files'));
const CREATE_OR_ADD = phrase(oneOf('create, add'));
const NUMBERED_ITEM = /^[^\S\r\n]*\d+\)/m;
const ITEM_TOPIC = phrase(oneOf('file, python, readme, main, helper'));

/** Whether the prompt asks for a set of new files that it describes itself. */
const promptIsExplicitNewFileScaffold = (prompt: string): boolean =>
  NEW_FILES.test(prompt) ||
  (KEEP_EXISTING.test(prompt) && CREATE_OR_ADD.test(prompt)) ||
  (NUMBERED_ITEM.test(prompt) && ITEM_TOPIC.test(prompt));

const EMBEDDED = phrase(
  oneOfExactly(
    'iot, esp32, esp8266, arduino, firmware, serial monitor, bme280, greenhouse, embedded, mcu, usb serial, virtual device, sensor node',
  ),
);

/** Whether the prompt is about a device rather than a site or an app. */
const isEmbeddedOrIotProjectPrompt = (prompt: string): boolean => EMBEDDED.test(prompt);

const MORE_THAN_STATIC = phrase(
  oneOf(
    'clone, mirror, copy of, react, next.js, nextjs, vue, nuxt, svelte, angular, laravel, django, flask, fastapi, python, backend, admin, login, register, blog, fullstack, full-stack, production',
  ),
);
const STATIC_STACK = ['html', 'css', 'js, javascript'].map((name) => phrase(oneOf(name)));
const FOR_LEARNERS = phrase(oneOf('simple, sample, school, static, beginner, basic, cbse'));

/** Whether the prompt asks for a simple site of HTML, CSS and a script, as pupils make it. */
const promptWantsSimpleStaticSchoolWebsite = (prompt: string): boolean =>
  !MORE_THAN_STATIC.test(prompt) && [...STATIC_STACK, FOR_LEARNERS].every((part) => part.test(prompt));

const PRODUCTS = [
  phrase(oneOf('clone, mirror, copy of, similar to')),
  phrase('\\blike\\b', withinLine(40), oneOf('app, website, site, product, clone')),
  // "Make the website faster" is about one that is there.
  phrase(
    MAKE,
    '(?!\\s+(?:the|this|that|these|my|our|it|all|every|sure)\\b)',
    withinLine(120),
    oneOf('app, website, site, project, product, system, platform, saas, dashboard, blog, admin, backend'),
  ),
];

/** Whether the prompt asks for a product that the agent should look up and plan before it builds. */
export function promptNeedsAgentBuildWebResearch(prompt: string): boolean {
  if (isVagueBuild(prompt) || promptIsExplicitNewFileScaffold(prompt)) return false;
  if (isEmbeddedOrIotProjectPrompt(prompt) || promptWantsSimpleStaticSchoolWebsite(prompt)) return false;
  return PRODUCTS.some((product) => product.test(prompt));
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
const promptNeedsPackageVersionWebAssist = (prompt: string): boolean =>
  PACKAGE_FAILURE.test(prompt) || (PACKAGE_WORD.test(prompt) && PROBLEM.test(prompt));

const EDIT_VERB = phrase(
  oneOf(
    'create, build, generate, scaffold, make, fix, refactor, implement, add, delete, write, apply, install, change, replace, update, modify, edit, remove, deploy',
  ),
);
const NEWEST = [
  phrase(
    oneOf('latest, current, newest'),
    withinLine(40),
    oneOf('version, release, released, changelog, npm, pkg, package'),
  ),
  phrase(oneOf('version, release'), withinLine(20), oneOf('now, today, currently')),
];

/** Whether the prompt needs to know what is released at the moment. */
const promptNeedsLiveWebFacts = (prompt: string): boolean =>
  promptNeedsPackageVersionWebAssist(prompt) ||
  (!EDIT_VERB.test(prompt) && NEWEST.some((question) => question.test(prompt)));

/** Whether the web should be searched before the prompt is answered. */
export const promptWantsWebSearch = (prompt: string): boolean =>
  promptHasWebMention(prompt) || promptNeedsLiveWebFacts(prompt) || promptNeedsAgentBuildWebResearch(prompt);
