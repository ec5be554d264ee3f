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
  text.startsWith('--', name.start) || /\s-$/.test(before(text, name));

const WAYS: readonly Way[] = [
  // `<Pass encoding="base64">…</Pass>`.
  {
    glue: /(?:[ \t][^<>\n]{1,80})?>(?=[^<>\s]+<\/)/y,
    isMeant: (text, { start }) => text[start - 1] === '<',
    isBare: () => true,
  },
  {
    glue: /(?:\\*["'`]|\*\*)?[\])]?[?!]?[ \t]*(?::[=-]|=>|<-|={1,3}|!==?|:(?!:))(?:\*\*)?[ \t]*(?:\r?\n[+-]{0,2}[ \t]+)?(?:string\(\d+\) |[bruf@$]{1,2}(?=["']))?/iy,
    isBare: isBareValue,
  },
  // With a type: `password: str = "…"`.
  {
    glue: /\??(?:\[\w*\])?[ \t]*:?[ \t]*(?:&(?:'\w+ )?)?[\w.]{0,40}(?:[[<][\w, ]{1,40}[\]>]|\?)?(?:[ \t]*\|[ \t]*\w{1,40})?[ \t]*:?=[ \t]*[bruf@$]{0,2}(?=["'`])/iy,
    isMeant: (text, { start }) => text[start - 1] !== '<',
  },
  // Hashed on the spot: `password: await bcrypt.hash("…")`, `setPassword(encoder.encode("…"))`.
  {
    glue: /["']?[ \t]*(?::|=>?|\()[ \t]*(?:await )?[\w.:]{0,30}(?:hash|crypt|encoder)[\w.:]{0,20}\([ \t]*b?(?=["'])/iy,
  },
  // `setPassword("…")`.
  {
    glue: /\([ \t]*b?(?=["'][^"'\n]{0,80}["'][ \t]*\))/y,
    isMeant: (text, name) => text.startsWith('set', name.start),
  },
  // What counts without it: `process.env.DB_PASSWORD || "…"`, `config("DB_PASSWORD", default="…")`.
  {
    glue: /(?:["'`](?:[\])]|,(?=[ \t]*default)))?[ \t]*(?:\|\||\?\?|\?:|\{|\bor\b|\bdefault[ \t]*=)[ \t]*(?=["'`])/y,
  },
  // `name="password" value="…"`, also in JSON and YAML.
  {
    glue: /\\*["']?,?(?:\s|\n[+-]{1,2}){0,40}\\*["']?(?:android:)?value\\*["']?[ \t]*[:=][ \t]*/iy,
    isBare: () => true,
  },
  // `<key>Password</key><string>…`.
  { glue: /<\/key>[\s+-]{0,40}<(?:string|value)(?: [^<>\n]{1,60})?>(?=[^<>\s]+<\/)/iy, isBare: () => true },
  // `<entry key="password">…`.
  { glue: /["'][^<>\n]{0,60}>(?=[^<>\s]+<\/)/y, weight: 'mixed', isBare: () => true },
  {
    glue: /[ \t]+(?!-)/y,
    isMeant: (text, name) => isOption(text, name) || /(?:ENV|ARG|setx)[ \t]+$/.test(before(text, name)),
    isBare: () => true,
  },
  // What is asked for, and answered right behind: `expect "password:"; send "…"`, `input("Password: ") == "…"`,
  // `find_element(By.ID, "password").send_keys("…")`.
  {
    glue: /[?:*]{0,3}[ \t]*["'\]]{1,3}(?:,[^()\n]{0,40})?[)\s;]{1,40}(?:[\w.]{0,30}(?:send|write|type|fill)\w{0,9}[ \t(]+(?:--[ \t]+)?b?|(?:={1,3}|!==?|<>|-eq|-ne)[ \t]*)(?=["'])/iy,
  },
  // In a list, like the arguments of a program: `["--token", "…"]`, also one below the other. A call describes an option.
  {
    glue: /\\*["']?(?:,[\s+-]{0,40}(?=\\*["'](?!-))|\r?\n[ \t+-]{0,40}-[ \t]+(?!["']?-))/y,
    isMeant: (text, name) => text.startsWith('--', name.start) && !/\([ \t]*["']$/.test(before(text, name)),
    isBare: endsLine,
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
  // `variable "db_password" { default = "…" }`, `"db_password": { "type": "string", "value": "…" }`.
  {
    glue: /"[ \t]*(?::[ \t]*)?\{[^{}]{0,400}?\b(?:default|value)"?[ \t]*[:=][ \t]*(?=")/y,
    isMeant: (text, name) => /(?:^|\bvariable[ \t]+|[{,\s+-])"$/.test(before(text, name)),
  },
  // `define('DB_PASSWORD', '…')`, and the keys and salts beside it, which hold any signs. For an app:
  // `buildConfigField "String", "API_KEY", "…"`.
  {
    glue: /["'][ \t]*,[ \t]*(?=["'])/y,
    isMeant: (text, name) =>
      /\b(?:define\(|buildConfigField[( ][^\n]{1,20},)[ \t]*["']$/.test(before(text, name)) &&
      (name.weight !== 'random' || /(?:KEY|SALT)$/.test(text.slice(name.start, name.end))),
    weight: 'any',
  },
  // `.password("…")`, `env("DB_PASSWORD", "…")`, `fill("#password", "…")`.
  {
    glue: /\\*["']?[ \t]*[(,][ \t]*(?=["'])/y,
    isMeant: (text, name) =>
      name.weight === 'any' &&
      (text[name.end] === '(' || /\([ \t]*\\*["'](?:#|(?:[\w-]+\.)*)$/.test(before(text, name))),
    weight: 'mixed',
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
    if (!place || !isSecretText(text.slice(place.start, place.end), weight)) continue;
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
  optionOf('redis-cli', `-a${GAP}+`),
  optionOf('docker login', `-p${GAP}+`),
  optionOf('(?:mosquitto_\\w+|sqlcmd|bcp|(?:un)?zip|ipmitool)', `-P${GAP}*`),
  optionOf('(?:mongo\\w*|ncftp\\w+|az login|psexec)', `-p${GAP}+`),
  optionOf('ldap\\w+', `-w${GAP}+`),
  optionOf('7z\\w*', `-p`),
  optionOf('nmcli', `password${GAP}+`),
  optionOf('net use', `/user:\\S+${GAP}+(?!/)`),
  optionOf('signtool', `/p${GAP}+`),
  optionOf('security', `-p${GAP}+`),
  optionOf('lftp', `-u${GAP}+[^\\s,]{1,80},`),
  'ConvertTo-SecureString[ \\t]+(?:-\\w+[ \\t]+){0,3}(?=["\'])',
  'IDENTIFIED (?:WITH \\w+ )?BY[ \\t]+',
  'requirepass[\\s"\',-]{1,40}',
  '(?:Unp|P)rotect[ (]+(?=")',
];

/** Calls that sign somebody in. In `requireAuth("orders", "write")` and `signIn("google", "popup")` nothing is secret. */
const SIGNS_IN = '(?:\\b[Ll]og_?[Ii]n|\\b[Ss]ign_?[Ii]n(?=\\([^,\\n]{1,80}@)|(?:\\.|->)auth(?:enticate)?)';

/** Calls that take a password behind the name of `who` signs in, or of a network. */
const callsWith = (who: string) =>
  new RegExp(
    `((?:\\b(?:(?:mysqli?(?:_p?connect)?|PDO)(?:->__construct)?|create_(?:super)?user|ftp_login|imap_open|Sequelize|FTP|getConnection)\\([^,()\\n]{1,120},|\\bconnect\\((?:[^,()\\n]{1,120},)?|(?:${SIGNS_IN}|[Ss]ignInWithEmailAndPassword|NetworkCredential|yagmail\\.SMTP|PasswordAuthentication|username_pw_set|BasicAuth|auth ?= ?|[Ww]i[Ff]i\\w{0,20}\\.(?:begin|softAP|addAP))\\(|\\+CW[JS]AP\\w{0,9}[=:])[ \\t]*${who},[ \\t]*["'])[^"'\\n]{4,80}`,
    'g',
  );

/** A call's first argument, an object for example. */
const ARGUMENT = '(?:[^(){},]|\\{(?:[^{}]|\\{[^{}]{0,200}\\}){0,300}\\}|\\([^()]{0,100}\\)){1,200}';

/** What leads to a secret is the first group of each; the second column judges the rest. */
const LOGINS: readonly (readonly [form: RegExp, isSecret: (value: string) => boolean])[] = [
  // Whatever takes it: `btoa("ann:…")`, `{ ann: "…" }`, `ldap_bind(server, "cn=ann", "…")`.
  [/(["'`](?:[\w.@-]{1,40}:)?)[A-Za-z\d][\w!?@$&*+-]{7,40}(?=["'`])/g, isAsRuled],
  // Without quotes: `ann / …`, `net user ann … /add`. A sentence may end so, too: "We use Python3!"
  [/([=:%|/][ \t]?)[A-Z][\w!@$&*+-]{7,40}(?=[|/]|[.,;)]?(?:\s|$))/g, isAsRuled],
  [/(\s)[A-Z][\w!@$&*+-]{7,40}(?=[ \t]+[^\sA-Z])/g, isAsRuled],
  // In an address, up to the last "@": passwords have some, too, above all those of cameras.
  [/(:\/\/[^\s/:@"'`[\]]*:)[^\s/?"'`]+(?=@)/g, isOpen],
  // Whoever still types the address has not come to the "@" yet.
  [/(:\/\/[^\s/:@"'`[\]]+:)[^\s/?"'`@]+(?=["'`)]*$)/gm, (value) => isSecretText(value, 'mixed')],
  // Whoever knows such an address may do there what its owner may.
  [
    /(https:\/\/(?:hooks\.|[^\s"'`]{0,60}webhook)[^\s"'`]{0,200}\/|[?&]sig=)[\w%-]{20,}/g,
    (value) => isRandom(value.replaceAll('%', '+')),
  ],
  // `"ann:…@tcp(db:3306)/shop"`, as Go has it.
  [/(["'`=][\w.-]{1,60}:)[^\s"'`]{4,200}(?=@(?:tcp|unix)\()/g, isOpen],
  // `curl -u ann:…`, `smbclient -U ann%…`; but `docker run -u node:node` names a group.
  [
    /((?<!\S)(?:-[uU][ =]?|(?:--user|stats auth)[ =])["']?([^\s:%"'$[\]]{1,80})[:%](?!\2\b|:|\d+\b))[^\s"']+/g,
    isOpen,
  ],
  [new RegExp(`(\\b(?:${COMMANDS.join('|')})["']?)[^\\s"']{4,}`, 'g'), isOpen],
  // Calls that take it behind the user's name or that of a network: `new mysqli("localhost", "shop", "…")`,
  // `smtp.login("ann", "…")`, `WiFi.begin("Plant hall", "…")`, and `AT+CWJAP="Plant hall","…"` over a serial line.
  [callsWith(`["'][^"'\\n]{1,80}["']`), isOpen],
  // A device signs in at its broker: `AT+MQTTUSERCFG=0,1,"hall-7","ann","…"`.
  [/(\+\w{0,9}(?:MQTTUSERCFG|MQTTCONNECT|QMTCONN|UMQTT)=[^\n]{0,200}"[^"\n]{1,80}",")[^"\n]{4,80}/g, isOpen],
  // Behind a variable may stand anything: `smtp.login(sender, "…")`.
  [callsWith('[\\w.$]{1,60}'), (value) => isSecretText(value, 'mixed')],
  // Alone it may be a name, too: `client.auth("…")`.
  [
    /((?:\.|->)(?:auth|login)\([ \t]*["'])[^"'\n]{4,80}(?=["'][ \t]*\))/g,
    (value) => isSecretText(value, 'mixed'),
  ],
  // What tokens and messages are signed with: `jwt.sign({ id }, "…")`, `createHmac("sha256", "…")`, `hmac.new(b"…", body)`.
  [
    new RegExp(
      `(\\b(?:(?:jwt(?:\\.|::)(?:sign|verify|encode|decode)|createHmac|signWith)\\(${ARGUMENT},|hmac\\.new\\()[\\s+-]{0,40}b?["'\`])[^"'\`\\n]{4,200}`,
      'gi',
    ),
    isOpen,
  ],
  // It stands behind the name of its owner, which has a form of its own.
  [/(\b(?:(?:AKIA|ASIA)[A-Z\d]{16}|AC[\da-f]{32})["'],[\s+-]{0,40}["'])[\w/+]{32,40}/g, () => true],
  // Whoever has the key of a wallet has what is in it: `new Wallet("0x…")`, `accounts: ["0x…"]`.
  [
    /((?:\baccounts:[ \t]*\[|Wallet\(|privateKeyToAccount\(|from_key\()\s{0,40}["'`](?:0x)?)[\da-f]{64}/gi,
    isOpen,
  ],
  // Behind both names: `user, password = "ann", "…"`.
  [
    /(\w, ?(?:password|passwd|passwort|pwd|pw)\]? ?= ?\[?["'][^"'\n]{1,80}["'], ?["'])[^"'\n]{4,80}/gi,
    isOpen,
  ],
  // Commands that keep a secret somewhere: `gh secret set DEPLOY --body "…"`, `heroku config:set MAIL=…`.
  [
    /([ \t](?:--(?:value|body)[ \t=]+|(?:--from-literal=)?\w+=)["']?(?<=\b(?:secrets?[ \t]+(?:set|generic)|kv put|config:set|SecureString)\b[^\n|;]{0,120}))[^\s"']{4,}/g,
    isOpen,
  ],
  // `sqlplus ann/…@shop`, `cx_Oracle.connect("ann/…@db/shop")`.
  [/(\b(?:sqlplus|connect)\b[^\n"']{0,40}["'( \t]\w{1,40}\/)[^\s"'/@]{4,80}(?=@\w)/gi, isOpen],
  // The lines of a `.pgpass`, whatever it is called.
  [/(^[^\s:]{1,80}:(?:\d{2,5}|\*):[^\s:]{1,60}:[^\s:]{1,60}:)(?:[^\s:\\]|\\.){4,}$/gm, isOpen],
  // Other calls that sign in may take such words, too: `requireAuth("orders", "write")`.
  [
    /((?:[cC]onnect(?:ion)?|[aA]uth|[lL]ogin|[bB]ind|_password)\((?:[^,()\n]{1,120},){1,3}[ \t]*["'])[^"'\n]{4,80}(?=["'])/g,
    (value) => isSecretText(value, 'mixed'),
  ],
  // `echo … | sudo -S`
  [
    /(\becho[ \t]+["']?(?:\w{1,40}:)?)[^\s"'|]{4,}(?=["']?[ \t]*\|[ \t]*(?:sudo[ \t][^\n|]{0,40}-S|(?:sudo )?chpasswd|[^\n|]{1,80}--password-stdin))/g,
    isOpen,
  ],
  // What signs the tokens of a .NET service: `"Jwt": { "Key": "…" }`.
  [/("Jwt\w{0,20}"\s{0,9}:\s{0,9}\{[^{}]{0,300}"Key"\s{0,9}:\s{0,9}")[^"\n]{4,200}/g, isOpen],
  // As a browser's cookies are saved for programs that download.
  [/(^\S+\t(?:TRUE|FALSE)\t\S*\t(?:TRUE|FALSE)\t\d+\t\S+\t)\S{8,}/gm, () => true],
  // "Login: admin / …"
  [
    /((?:\badmin|\broot|@[\w-]{1,60}\.[\w.-]{2,40})["'`]? \/ ["'`]?)[^\s"'`]{6,80}(?=["'`]?[.,)]?$)/gm,
    (value) => isSecretText(value, 'mixed'),
  ],
  // What a system keeps of a password, `admin:$apr1$…`: whoever has it can try out words.
  [/()\${1,2}(?:apr1|[156]|2[aby])\${1,2}[\w./=$]{20,}/g, () => true],
  // The keys of radio nodes, in bytes, and as they are typed for one: `AT+APPKEY=…`.
  [/(KEY\w{0,20}["=:, ]{1,4})[\dA-F]{2}(?:[ :]?[\dA-F]{2}){15}\b/g, isOpen],
  [/(KEY\w{0,20}\[\w*\][ \t]*=[ \t]*\{[ \t]*)0x[\da-f]{2}(?:,[ \t]*0x[\da-f]{2}){15,}/gi, () => true],
  [/((?<![\w-])(?:Bearer|Basic|token)[ \t]{1,4})[\w.~+/=-]{12,}/gi, isRandom],
];

/** Passwords in addresses and on command lines, and what a request shows to be let in. */
export const loginsIn = (text: string): Place[] =>
  LOGINS.flatMap(([form, isSecret]) =>
    Array.from(text.matchAll(form), ({ 0: all, 1: before = '', index }) => ({
      start: index + before.length,
      end: index + all.length,
    })).filter(({ start, end }) => isSecret(text.slice(start, end))),
  );
