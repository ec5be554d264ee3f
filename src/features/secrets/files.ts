/** Which files hold secrets, by their names: they never leave the machine. What of other texts does is in `texts.ts`. */

/** Files that are written to be shared, without real values: `.env.example`, `secrets.sample.yml`. */
const TEMPLATE = /(?:^|[._-])(?:example|sample|template|dist|tmpl|tpl)(?:\.|$)/;

/** Private keys, and what keeps them. `example.com.key` is no template. */
const KEYS =
  /\.(?:pem|key|p8|p12|pfx|pkcs12|jks|keystore|ppk|kdbx|ovpn)$|^wg\d+\.conf$|^id_(?:rsa|dsa|ecdsa|ed25519)(?!.*\.pub$)/;

/** Files that mostly hold data, so that their name says what data it is. A `secrets.ts` is a source like any other. */
const DATA = '(?:json|ya?ml|toml|ini|cfg|conf|config|properties|plist|xml|csv|txt|enc)';
/** In these people keep lists of their own. */
const LIST = '(?:csv|txt|xlsx?|ods|numbers|docx?|odt|pages|rtf|pdf)';

/** As people call what they note them in. */
const PASSWORDS =
  'passwords|passwor[dt][ _-]?liste?|(?:pass|kenn)w(?:ö|oe)rter|zugangsdaten|wachtwoorden|mots[ _-]de[ _-]passe|contrase(?:ñ|n)as|senhas|пароли';

const LOGINS: readonly RegExp[] = [
  // `.env`, `.env.local`, `.env-prod`, `prod.env`, `.envrc`.
  /^\.env(?:rc|[._-].*)?$|.\.env$/,
  new RegExp(`(?:^|[ ._-])(?:credentials?|secrets?|${PASSWORDS})(?:\\.[\\w-]+)*\\.${DATA}$`),
  new RegExp(`(?:^|[ ._-])(?:${PASSWORDS})(?:[ _-][^/]*)?\\.${LIST}$`),
  // One that holds nothing but a password, as containers and bots take it.
  /(?:passwor[dt]|kennwort|secret|token|api[_-]?key)\.txt$/,
  // All that was asked and answered in a project: the chat exports it there, with the time behind its name.
  /^ai-history\.json$/,
  // As services name what they let people download.
  /(?:accesskeys|rootkey)\.csv$|(?:recovery|backup)[-_ ]codes.*\.txt$/,
  // As editors keep the way to a website's server.
  /^(?:s?ftp(?:-config|-sync)?\.json|\.ftp(?:config|pass))$/,
  // As tools for clusters write it, and those that sign apps ask for it.
  /(?:^|[._-])kube-?config(?:[_-][\w-]+)?(?:\.(?:ya?ml|conf))?$|^(?:key|keystore|signing)\.properties$/,
  /^(?:credentials|pgpass\.conf|[._]netrc)$|^client_secret.*\.json$|service[-_]?account.*\.json$/,
  /^\.(?:npmrc|pypirc|pgpass|my\.cnf|mylogin\.cnf|htpasswd|dockercfg|s3cfg|boto|authinfo|clasprc\.json|dev\.vars|git-credentials|vault[-_].*)$/,
  /firebase-adminsdk.*\.json$|\.tfvars(?:\.json)?$|\.tfstate(?:\.backup)?$/,
];

/** By folder: all of it, and a program's own logins. */
const SECRET_PLACES =
  /(?:^|\/)(?:\.env|\.ssh|\.gnupg|\.kube)(?:\/|$)|(?:^|\/)secrets\/[^/.]+$|(?:^|\/)\.docker\/config\.json$/;

/** What systems, editors and people put behind the name of a second copy: `credentials (1).json`, `server.key.bak`, `.netrc~`. */
const COPY =
  /(?: \(\d+\)| copy(?: \d+)?| - (?:copy|kopie)(?: \(\d+\))?|[._-](?:bak|backup|old|orig|save|\d{8,})|~)(?=\.[^./]*$|$)/;

/**
 * In lower case, each letter as one sign, with "/" between the parts and without the ":line:column" that diagnostics put after it.
 */
const comparable = (path: string): string =>
  path
    .normalize()
    .replaceAll('\\', '/')
    .trim()
    .replace(/(?::\d+){1,2}$/, '')
    .toLowerCase()
    .replace(COPY, '');

/** Whether the file holds secrets, as far as its name tells. */
export function isSecretFile(path: string): boolean {
  const place = comparable(path);
  const name = place.slice(place.lastIndexOf('/') + 1);
  if (SECRET_PLACES.test(place) || KEYS.test(name)) return true;
  return !TEMPLATE.test(name) && LOGINS.some((names) => names.test(name));
}

/** What others have written, and git's own data: no secrets, but nothing that anybody asks about either. */
const LEFT_OUT = /(?:^|\/)(?:\.git|node_modules|vendor)(?:\/|$)/;

/** Whether a file never leaves the machine. Paths inside the workspace are given relative to it. */
export const isBlockedPath = (path: string): boolean => isSecretFile(path) || LEFT_OUT.test(comparable(path));
