/** What a name says of its value, and a value of itself: whether somebody keeps it secret. */
import { plainLetters } from '../../text.ts';
import { isRandom } from './forms.ts';

// ── Names

/**
 * How much a name says: any value of a "password" is one, of a "token" only what looks like a key, and of a "pin" a number. Those of
 * boards are called `GPIO21`.
 */
export type Weight = 'any' | 'mixed' | 'random' | 'digits';

/** What people put behind a name that stays the same thing: `DB_PASSWORD_PROD`, `SECRET_KEY_BASE`, `password2`. */
const VARIANT =
  /(?: (?:prod|production|dev|development|test|staging|local|old|new|base|value|raw|plain|confirm|confirmation|again|repeat|\d+))+$/;

/** What people call a password who write in their own language. */
const ELSEWHERE = '(?:passwort|kennwort|wachtwoord|contrasena|(?:^| )(?:senha|has[lł]o|heslo|sifre|пароль))';

const WEIGHTS: readonly (readonly [RegExp, Weight])[] = [
  [/(?:assword|passwd|passphrase|passcode|secret(?: string)?)$|(?:^| )(?:db)?pwd$/, 'any'],
  [new RegExp(`${ELSEWHERE}$`), 'any'],
  [/(?:api|secret|access|private|shared|auth|encryption|signing|master|account) ?key$/, 'any'],
  // Also written as one word: `$dbpass`, `-storepass`.
  [/(?:^| |db|sql|ftp|ssh|smtp|mail|user|root|admin|wifi|store|key)(?:pass|psk|pw)$/, 'any'],
  [/(?:^| |user|admin|key)pin$/, 'digits'],
  // In some languages it stands first: `senha_banco`, "Passwort eingeben".
  [new RegExp(`(?:${ELSEWHERE}|(?:^| )(?:mot ?de ?passe|mdp|clave|parola))(?: |$)`), 'mixed'],
  [/(?:token|salt|session|cookie|totp|(?:^| )auth|^authorization|session ?id)$/, 'random'],
];
/** `STRIPE_KEY`; a `cacheKey` is no secret. */
export const SETTING = /^[A-Z][A-Z\d]*(?:_[A-Z\d]+)*$/;

export function weightOf(name: string): Weight | undefined {
  // A mark is no name.
  if (name.startsWith('REDACTED')) return undefined;
  const words = plainLetters(name.replace(/([a-z\d])([A-Z])/g, '$1 $2'))
    .replace(/[^\p{L}\d]+/gu, ' ')
    .replace(/([a-z])(\d+)$/, '$1 $2')
    .trim()
    .replace(VARIANT, '');
  const weight =
    WEIGHTS.find(([names]) => names.test(words))?.[1] ??
    (/(?:^| )key$/.test(words) && !/public/.test(words) ? 'random' : undefined);
  if (!SETTING.test(name) || weight === 'any') return weight;
  // `GIT_ASKPASS` and `GOAUTH` name programs.
  if (/(?:token|(?<!ask)pass|(?<!^go)auth)$/.test(words)) return 'mixed';
  return weight;
}

/** Whether what goes by this name is kept to oneself, whatever it is. */
export const isSecretName = (name: string): boolean => weightOf(name) !== undefined;

// ── Values

/** The words of placeholders and labels: a value made of nothing else tells nobody anything. */
const SAYS_NOTHING = new Set(
  `your my the a an me it this that with to here in for of is change changeme changeit replace replaceme insert
  enter put add set use actual some any example sample placeholder dummy fake todo tbd foo bar baz none null nil
  undefined true false yes no empty missing redacted masked hidden removed secret secrets password passwd pass
  pwd passphrase passwort kennwort wachtwoord contrasena senha haslo heslo sifre clave parola mot de passe token tokens key keys api apikey access auth private client
  user username name email login id db database app service value test string text str int integer number
  boolean bool function object symbol bytes any unknown object char varchar type field input header optional required nullable confirm
  losenord passord adgangskode salasana parool jelszo geslo lozinka
  confirmation option options flag and or from current new old forgot reset show hide csrf xsrf jwt bearer
  refresh session oauth aws min max length x default fail failed warn`.split(/\s+/),
);

const LONGEST_LABEL = 64;
const PLACEHOLDER =
  /^(?:your|change|replace|insert|enter)[-_ ]|^changeme|^your[a-z]+$|^(?:[a-z]{2,4}[-_])?[x*•.-]{4,}$|^<|^\[|\.\.\.|…/i;

function isPlaceholder(value: string): boolean {
  if (PLACEHOLDER.test(value)) return true;
  if (value.length > LONGEST_LABEL || /\d{2}/.test(value)) return false;
  // `gcp.vertex.api_key` is where a value is found.
  if (/^\w+(?:\.\w+)+$/.test(value) && isSecretName(value)) return true;
  const words = plainLetters(value.replace(/([a-z])([A-Z])/g, '$1 $2')).split(/[^a-z]+/);
  return words.every((word) => SAYS_NOTHING.has(word) || word === '');
}

/** Filled in when the program runs: `${…}`, `{{…}}`, `%s`, `$NAME`, `{name}`. */
const COMPUTED =
  /\[REDACTED|\$\{|\$\(|\{\{|#\{|<%|^\$[A-Za-z_]|^%[\w(]|^\{[\w.]*\}$|^\d+:\d+$|^&(?:#|lt;)|^(?:vault|op|file|https?|arn|env):/;
const PLACE = /^(?:~|\.{0,2}|[A-Za-z]:)[\\/][\w.\\/ -]*$/;

/** Whether it stands there itself, and for nothing else. */
export const isOpen = (value: string): boolean => !COMPUTED.test(value) && !isPlaceholder(value);

/** The password that a mail service makes for a program: it shows it in four groups, and so people paste it. */
const IN_GROUPS = /^[a-z]{4}(?: [a-z]{4}){3}$/;

/** A number, or where to pay somebody. The key of a wallet is longer. */
const NUMBER = /^-?0x[\da-f]{0,40}[ul]*$/i;

/** Whether a value with such a name is a secret. */
export function isSecretText(value: string, weight: Weight): boolean {
  if (value.length < 4 || NUMBER.test(value)) return false;
  if (weight === 'digits') return /^\d+$/.test(value);
  if (weight === 'random') return isRandom(value) && isOpen(value);
  if (!isOpen(value)) return false;
  if (IN_GROUPS.test(value)) return true;
  if (PLACE.test(value) && !isRandom(value)) return false;
  // Sentences are read by people: "At least 12 characters".
  const isMixed = /[a-z][^\sa-z]*\d|\d[^\sa-z]*[a-z]/i.test(value);
  return /\s/.test(value) ? isMixed && weight === 'any' : isMixed || weight === 'any';
}

/**
 * What rules for passwords ask for: capital and small letters, digits and a sign in one word. Hardly anything else reads so, but
 * for a part of something: `Sheet1!A1`, `Icon2?react`.
 */
export const isAsRuled = (value: string): boolean =>
  [/[a-z]/, /[A-Z]/, /\d/, /\w(?:@|[!?](?![A-Za-z])|&\d)/].every((part) => part.test(value)) && isOpen(value);
