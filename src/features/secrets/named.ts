/**
 * Secrets that are known by the name before them, in the ways in which people and languages give a value a name:
 * `DB_PASSWORD=…`, `"password": "…"`, `<password>…`, `--password …`. Code speaks of passwords and tokens all the time:
 * a type, a call, another variable, a label and a placeholder are none.
 */
import { isRandom, type Place } from './forms.ts';
import { isAsRuled, isOpen, isSecretText, SETTING, type Weight, weightOf } from './judge.ts';

/** What a name has in it that says so. */
export const WORD =
  /p?assword|pass(?:wd|phrase|code)?|pwd?|secret|token|auth|salt|psk|pin|key|session|cookie|totp|kennwort|wachtwoord|contrase[nñ]a|senha|has[lł]o|heslo|[sş]ifre|пароль|mdp|clave|parola/gi;
const IN_NAME = /[\w$-]/;
const LONGEST_NAME = 80;

interface Name {
  readonly start: number;
  readonly end: number;
  readonly weight: Weight;
}

/** What may stand between a name and its value. */
interface Way {
  readonly glue: RegExp;
  /** Where the glue alone would fit much else. */
  readonly isMeant?: (text: string, name: Name) => boolean;
  /** Instead of the name's own. */
  readonly weight?: Weight;
  /** Judges a value without quotes; undefined where it needs some. */
  readonly isBare?: (text: string, name: Name, value: Place) => boolean;
}

const before = (text: string, { start }: Name): string => text.slice(Math.max(0, start - 40), start);

/** "It should pass `x`" is prose. */
const isVerb = (text: string, { start, end }: Name): boolean => /^[Pp]ass$/.test(text.slice(start, end));

const endsLine: Way['isBare'] = (text, _, { end }) => /[\r\n]/.test(text[end] ?? '\n');

/** `--password`, `-pw`. */
const isOption = (text: string, name: Name): boolean =>
  (text.startsWith('--', name.start) && text[name.start - 1] !== ']') || /\s-$/.test(before(text, name));

const WAYS: readonly Way[] = [
  // `<Pass encoding="base64">…</Pass>`.
  {
    glue: /(?:[ \t][^<>\n]{1,80})?>(?=[^<>\s]+<\/)/y,
    isMeant: (text, { start }) => text[start - 1] === '<',
    isBare: () => true,
  },
  // `<key>Password</key><string>…`, `<entry key="password">…`.
  {
    glue: /(?:<\/key>[\s+-]{0,40}<\w{1,20}|["'])[^<>\n]{0,60}>(?=[^<>\s]+<\/)/iy,
    weight: 'mixed',
    isBare: () => true,
  },
  {
    glue: /(?:\\*["'`]|\*\*)?[\])]?[?!]?[ \t]*(?::[=-]|=>|<-|={1,3}|!==?|:(?!:))(?:\*\*)?[ \t]*(?:\r?\n[+-]{0,2}[ \t]+)?(?:string\(\d+\) |[bruf@$]{1,2}(?=["']))?/iy,
    isBare: isBareValue,
  },
  // `password: str = "…"`, `password: await bcrypt.hash("…")`, `setPassword("…")`.
  {
    glue: /(?:(?![.,\]"'`\\])[^\n"'`;{},()]{0,60}[=:|?]|\()[ \t]*(?:(?:await )?[\w.:]{0,30}(?:hash|crypt|encoder)[\w.:]{0,20}\([ \t]*)?[bruf@$]{0,2}(?=["'`](?!-))/iy,
    isMeant: (text, name) => text[name.end] !== ' ' || !isVerb(text, name),
  },
  // `props.put("mail.password", "…")`, `process.env["DB_PASSWORD"] || "…"`, `fill("#password", "…")`.
  {
    glue: /\]?\\*["'`][\])]{0,2}(?:[ \t]*,[\s+-]{0,40}(?:default[ \t]*=[ \t]*)?|[^\n"'`;,]{0,60})(?=\\*["'`](?!-))/y,
    weight: 'mixed',
  },
  // `define('DB_PASSWORD', '…')`, and the keys and salts beside it, which hold any signs.
  {
    glue: /["'][ \t]*,[ \t]*(?=["'])/y,
    isMeant: (text, name) =>
      /\bdefine\([ \t]*["']$/.test(before(text, name)) &&
      (name.weight !== 'random' || /(?:KEY|SALT)$/.test(text.slice(name.start, name.end))),
    weight: 'any',
  },
  // `variable "db_password" { default = "…" }`, `"db_password": { "type": "string", "value": "…" }`.
  {
    glue: /"[ \t]*(?::[ \t]*)?\{[^{}]{0,400}?\b(?:default|value)"?[ \t]*[:=][ \t]*(?=")/y,
    isMeant: (text, name) => /(?:^|\bvariable[ \t]+|[{,\s+-])"$/.test(before(text, name)),
  },
  // `name="password" value="…"`, also in JSON and YAML.
  {
    glue: /\\*["']?,?(?:\s|\n[+-]{1,2}){0,40}\\*["']?(?:android:)?value\\*["']?[ \t]*[:=][ \t]*/iy,
    isBare: () => true,
  },
  {
    glue: /[ \t]+(?!-)/y,
    isMeant: (text, name) => isOption(text, name) || /(?:ENV|ARG|setx)[ \t]+$/.test(before(text, name)),
    isBare: () => true,
  },
  // Settings that are written like commands: `keyPassword "…"`.
  {
    glue: /[ \t]+(?=["'])/y,
    isMeant: (text, name) => /(?:^|\n|#define|\bset)[ \t+-]*$/.test(before(text, name)),
  },
  // "The password is …", "A temporary password is generated for root@localhost: …".
  {
    glue: /(?:[ \t][\p{L}\d@.-]{1,30}){1,6}:[ \t]+|[ \t]+(?!for|from|in|on|with|via|and|or)\p{Ll}{2,6}[ \t]+/uy,
    isMeant: (text, name) => name.weight === 'any' && !isVerb(text, name),
    weight: 'mixed',
    isBare: endsLine,
  },
  // What is typed for a device: `enable password …`, `Password1 …; MqttPassword …`. Also `-storepass …`.
  {
    glue: /[ \t]+(?:\d[ \t]+)?(?!-)/y,
    isMeant: (text, name) => name.weight !== 'random' && !isVerb(text, name),
    weight: 'mixed',
    isBare: (text, name, { start, end }) =>
      (/[\r\n;]/.test(text[end] ?? '\n') || /(?:^|\s)-$/.test(before(text, name))) &&
      !EXPRESSION.test(text.slice(start, end)),
  },
];

const QUOTED = /((?<!\n[ \t]*)"{3}|["'`])((?:\\.|(?!\1)[^\n\\]){4,2000})(?:\1|$)/my;
/** Within a text that is quoted itself. */
const QUOTED_TWICE = /(\\+["'])((?:(?!\\+["'])[^\n"]){4,2000})\1/y;
const BARE = /[a-z]{4}(?: [a-z]{4}){3}(?=[ \t]*$)|(?:[^\s"'`<>\\]|\\(?![\\nrt"'])){4,200}/my;
const LONGEST_BARE = 200;
const REST = /[^\s"'`<>]+/y;
/** Where a bare value ends in a list, an address or a connection string. */
const NEXT = /[;&,](?=[\w .-]{1,40}[=:])|[,;)\]}]+$/;

/** Code that stands for a value: a call, a part of something, an operator. */
const EXPRESSION =
  /^[!&*@~-]*[A-Za-z_$][\w$]*(?:[([{]|\?\S|-$|(?:\.|::|\?\.)(?:[A-Za-z_$]|$)|\|\||&&)|^(?:!?\d|\w{1,3}|[A-Za-z_$]+)[,;)}\]]|^[([{|\\/^]|:$/;
const CALL = /^[\w.]+\(/;
const VARIABLE =
  /^[!&*@~-]*(?:[A-Za-z_$]+\*?|[A-Za-z]+\d+[A-Z][a-z][A-Za-z]*)$|^\w*(?:[Pp]ass|PASS|pwd|[Ss]ecret|SECRET|[Tt]oken|TOKEN|[Kk]ey|KEY)\w*$/;

export function namedSecretsIn(text: string): Place[] {
  const places: Place[] = [];
  const words = new RegExp(WORD);
  let done = 0;
  for (let word = words.exec(text); word; word = words.exec(text)) {
    let { index: start } = word;
    let end = words.lastIndex;
    while (start > done && IN_NAME.test(text[start - 1]!)) start -= 1;
    // A removed line of a diff.
    if (text[start] === '-' && text[start + 1] !== '-') start += 1;
    while (end < text.length && IN_NAME.test(text[end]!)) end += 1;
    const weight = end - start > LONGEST_NAME ? undefined : weightIn(text, start, end);
    const place = weight && literalOf(text, { start, end, weight });
    if (place) places.push(place);
    done = words.lastIndex = place ? place.end : end;
  }
  return places;
}

/** Tests tell so what went well: "PASS src/shop.test.ts", "--- PASS: TestShop/two"; and so does a cell within a row. */
const RESULT = /PASS:? +[\w.-]{1,80}\/|(?<=\t)PASS\t/y;

/** In prose the name may be two words: "API key". A field of a class may be a `private key`. */
function weightIn(text: string, start: number, end: number): Weight | undefined {
  RESULT.lastIndex = start;
  if (RESULT.test(text)) return undefined;
  const [before = ''] = /\b(?!private)[a-z]+ $/i.exec(text.slice(Math.max(0, start - 12), start)) ?? [];
  return weightOf(text.slice(start, end)) ?? weightOf(text.slice(start - before.length, end));
}

function literalOf(text: string, name: Name): Place | undefined {
  for (const { glue, isMeant, weight = name.weight, isBare } of WAYS) {
    if (isMeant && !isMeant(text, name)) continue;
    glue.lastIndex = name.end;
    if (!glue.test(text)) continue;
    const at = glue.lastIndex;
    const place = quotedAt(text, at) ?? (isBare && bareAt(text, at));
    const isSecret = (by: Weight) => place && isSecretText(text.slice(place.start, place.end), by);
    if (!place || !isSecret(weight) || (name.weight === 'digits' && !isSecret('digits'))) continue;
    if (place.start > at || isBare?.(text, name, place)) return wholeOf(text, place);
  }
  return undefined;
}

function quotedAt(text: string, at: number): Place | undefined {
  for (const quoted of [QUOTED, QUOTED_TWICE]) {
    quoted.lastIndex = at;
    const [, quote = '', value = ''] = quoted.exec(text) ?? [];
    if (value) return { start: at + quote.length, end: at + quote.length + value.length };
  }
  return undefined;
}

function bareAt(text: string, at: number): Place | undefined {
  BARE.lastIndex = at;
  const found = BARE.exec(text)?.[0] ?? '';
  const next = found.search(NEXT);
  return found ? { start: at, end: at + (next < 0 ? found.length : next) } : undefined;
}

/** How a plan tells a change: `password = "…" -> "…"`. */
const CHANGED = /["'] -> ["'][^"'\n]*/y;

/** Only the beginning of a long value is judged, and of two the first. */
function wholeOf(text: string, { start, end }: Place): Place {
  CHANGED.lastIndex = end;
  if (CHANGED.test(text)) return { start, end: CHANGED.lastIndex };
  REST.lastIndex = end;
  return end - start === LONGEST_BARE && REST.test(text) ? { start, end: REST.lastIndex } : { start, end };
}

/** In a file of settings that is any word; in code only what can be nothing else. */
function isBareValue(text: string, name: Name, { start, end }: Place): boolean {
  // In languages that mark their variables.
  if (text[name.start] === '$') return false;
  const value = text.slice(start, end);
  const isSetting =
    SETTING.test(text.slice(name.start, name.end)) ||
    isOption(text, name) ||
    /\s--?[\w-]+[ =.]["']?(?:[\w-]+[.,=])*$/.test(before(text, name)) ||
    /[;&?]$|\w=[^\s()]*[^\s(),][ ,]-*$/.test(before(text, name));
  const isDefault = before(text, name).endsWith('${');
  if (isSetting && (isDefault || text.slice(name.end, start) === '=')) return !CALL.test(value);
  const isAtEnd = /[\r\n]/.test(text[end] ?? '\n');
  // On the line below stands either the value alone, as in YAML, or code.
  if (!isAtEnd && text.slice(name.end, start).includes('\n')) return false;
  // One key in 64 begins like a path.
  if (EXPRESSION.test(value) && !(value.startsWith('/') && isRandom(value))) return false;
  return !VARIABLE.test(value) || (isAtEnd && /^[A-Z]?[a-z]+$|\d\d/.test(value) && isAlone(text, name));
}

/** At the beginning of a line, as in `password: swordfish` and `mail.password=swordfish`. */
function isAlone(text: string, { start, end }: Name): boolean {
  const [line = ''] = /[^\n]*$/.exec(text.slice(Math.max(0, start - 40), start)) ?? [];
  const isPath = text[end] === '=' && !/\b(?:this|self)\./.test(line);
  return (
    (isPath ? /^[\s+-]*(?:[\w-]+\.)*$/ : /^[\s+-]*(?:(?:#|\/\/|'|rem\b|--)[ \t]*)?$/i).test(line) &&
    /^[ \t]*(?:=|:[ \t])/.test(text.slice(end, end + 4))
  );
}

// ── Behind a user's name, and in requests

/** What parts two arguments, also in a list: `["sshpass", "-p", "…"]`. */
const GAP = `["', \\t]`;
const optionOf = (program: string, option: string) =>
  `${program}(?:\\.exe)?${GAP}[^\\n|;&]{0,100}?(?<=${GAP})${option}`;
/** Programs that take a password without a word for it. */
const COMMANDS = [
  optionOf('mysql(?:dump|admin)?', `-p`),
  optionOf('sshpass', `-p${GAP}*`),
  optionOf('(?:docker login|mongo\\w*)', `-p${GAP}+`),
  optionOf('(?:sqlcmd|mosquitto_\\w+)', `-P${GAP}*`),
  optionOf('redis-cli', `-a${GAP}+`),
  'ConvertTo-SecureString[ \\t]+(?:-\\w+[ \\t]+){0,3}(?=["\'])',
  'IDENTIFIED (?:WITH \\w+ )?BY[ \\t]+',
  'requirepass[\\s"\',-]{1,40}',
];

/** Calls that take a password behind who signs in, or a network. */
const SIGNS_IN =
  '(?:log_?in|sign_?in\\w{0,30}|auth(?:enticat\\w{0,30})?|connect(?:ion)?|credentials?|mysqli|pdo|sequelize|create_\\w{0,30}user|pw_set|wifi\\w{0,30}\\.\\w+|CW[JS]AP\\w{0,30})';

const ARGUMENT = `["'][^"'\\n]{1,80}["'],[ \\t]*(?:\\d+,[ \\t]*)?`;
/** Behind these a word can hardly be anything but a password, whatever it says. */
const BEFORE_ANY = [
  `(?<!\\w)(?:log_?in|authenticate|\\w{0,9}basic_?auth|networkcredential|username_pw_set|auth[ \\t]*=)[ \\t]*\\(${ARGUMENT}`,
  `(?:wi-?fi|wlan|sta_if)\\w{0,9}\\.(?:begin|connect|softAP|addAP)\\(${ARGUMENT}`,
  `CW[JS]AP\\w{0,9}[=:]${ARGUMENT}`,
  `(?:(?:client|db|mysql|ssh)\\w{0,9}\\.connect|mysqli\\w{0,9}|getConnection|pdo|sequelize)\\((?:${ARGUMENT}){2}`,
];

/** What leads to a secret is the first group of each; the second column judges the rest. */
const LOGINS: readonly (readonly [form: RegExp, isSecret: (value: string) => boolean])[] = [
  // Whatever takes it: `btoa("ann:…")`, `{ ann: "…" }`, `ldap_bind(server, "cn=ann", "…")`.
  [/(["'`](?:[\w.@-]{1,40}:)?)[A-Za-z\d][\w!?@$&*+-]{7,40}(?=["'`])/g, isAsRuled],
  // "Test login: ann / …". A sentence may end so, too: "We use Python3!"
  [/([=:%|/][ \t]?)[A-Z][\w!@$&*+-]{7,40}(?=[|/]|[.,;)]?(?:\s|$))/g, isAsRuled],
  // In an address, up to the last "@": passwords have some, too, above all those of cameras. Go writes `"ann:…@tcp(db:3306)/shop"`.
  [/((?::\/\/[^\s/:@"'`[\]]*|["'`=][\w.-]{1,60}(?=:[^\s"'`]+@(?:tcp|unix)\()):)[^\s/?"'`]+(?=@)/g, isOpen],
  // Whoever still types the address has not come to the "@" yet.
  [/(:\/\/[^\s/:@"'`[\]]+:)[^\s/?"'`@]+(?=["'`)]*$)/gm, (value) => isSecretText(value, 'mixed')],
  // Whoever knows such an address may do there what its owner may.
  [
    /(https:\/\/(?:hooks\.|[^\s"'`]{0,60}webhook)[^\s"'`]{0,200}\/|[?&]sig=)[\w%-]{20,}/g,
    (value) => isRandom(value.replaceAll('%', '+')),
  ],
  // `curl -u ann:…`; but `docker run -u node:node` names a group.
  [/((?<!\S)(?:-[uU][ =]?|--user[ =])["']?([^\s:%"'$[\]]{1,80}):(?!\2\b|:|\d+\b))[^\s"']+/g, isOpen],
  [new RegExp(`(\\b(?:${COMMANDS.join('|')})["']?)[^\\s"']{4,}`, 'g'), isOpen],
  // `new mysqli("localhost", "shop", "…")`, `smtp.login(sender, "…")`, `WiFi.begin("Plant hall", "…")`.
  [
    new RegExp(
      `(${SIGNS_IN}[ \\t]*[(=:]{1,2}[^()\\n]{0,120}?["'\\w],[ \\t]*["'])(?=[^"'\\n]*(?:\\d[^"'\\n]*[a-z]|[a-z][^"'\\n]*\\d)|(?:[a-z]{4} ){3})[^"'\\n]{4,80}(?=["'])`,
      'gi',
    ),
    (value) => isSecretText(value, 'mixed'),
  ],
  [
    new RegExp(`((?:${BEFORE_ANY.join('|')})["'])[^\\s"']{6,80}(?=["'][ \\t]*(?:[),]|$))`, 'gim'),
    (value) => isSecretText(value, 'any'),
  ],
  // What tokens and messages are signed with: `jwt.sign({ id }, "…")`, `createHmac("sha256", "…")`.
  [
    /(\b(?:jwt(?:\.|::)(?:sign|verify|encode|decode)|createHmac|signWith)\((?:[^(){},]|\{[^{}]{0,300}\}|\([^()]{0,100}\)){1,200},[\s+-]{0,40}["'`])[^"'`\n]{4,200}/gi,
    isOpen,
  ],
  // It stands behind the name of its owner, which has a form of its own.
  [/(\b(?:(?:AKIA|ASIA)[A-Z\d]{16}|AC[\da-f]{32})["'],[\s+-]{0,40}["'])[\w/+]{32,40}/g, () => true],
  // Whoever has the key of a wallet has what is in it: `new Wallet("0x…")`, `accounts: ["0x…"]`.
  [
    /((?:\baccounts:[ \t]*\[|Wallet\(|privateKeyToAccount\(|from_key\()\s{0,40}["'`](?:0x)?)[\da-f]{64}/gi,
    isOpen,
  ],
  // `echo … | sudo -S`, `echo ann:… | chpasswd`
  [
    /(\becho[ \t]+["']?)[^\s"'|]{4,}(?=["']?[ \t]*\|[ \t]*(?:sudo[ \t][^\n|]{0,40}-S|(?:sudo[ \t]+)?chpasswd))/g,
    isOpen,
  ],
  // What a system keeps of a password, `admin:$apr1$…`: whoever has it can try out words.
  [/()\${1,2}(?:apr1|[156]|2[aby])\${1,2}[\w./=$]{20,}/g, () => true],
  [/((?<![\w-])(?:Bearer|Basic|token)[ \t]{1,4})[\w.~+/=-]{12,}/gi, isRandom],
  // A name and password in base64 may hold no digit. Only plain text reads like this there.
  [
    /((?<![\w-])Basic[ \t]{1,4})(?:[A-Za-f][A-HQ-Xg-nw-z0-3][ABEFIJMNQRUVYZcdghkloptswx014589][A-Za-z\d+/]){3}[\w+/]*={0,2}/g,
    isOpen,
  ],
];

/** Passwords in addresses and on command lines, and what a request shows to be let in. */
export const loginsIn = (text: string): Place[] =>
  LOGINS.flatMap(([form, isSecret]) =>
    Array.from(text.matchAll(form), ({ 0: all, 1: before = '', index }) => ({
      start: index + before.length,
      end: index + all.length,
    })).filter(({ start, end }) => isSecret(text.slice(start, end))),
  );
