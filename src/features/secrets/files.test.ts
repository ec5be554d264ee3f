/*
 * Runs tables of file names through `isSecretFile` and `isBlockedPath`, which judge by the path
 * alone, so no file has to exist. One group must count as secret, one as neither secret nor left
 * out, and the last sets the two answers apart: paths that hold no secrets but may be left out all
 * the same.
 */
import { expect, it } from 'vitest';
import { isBlockedPath, isSecretFile } from './files.ts';

/** In each line: files that hold secrets. */
const SECRET = `
  .env config/.env .ENV.local .env.production .env.production:12:3 .envrc docker/db.env .env/bin/activate
  certs/server.PEM deploy.key example.com.key AuthKey_A1B2.p8 release.keystore upload.jks team.kdbx office.ovpn wg0.conf
  id_rsa keys/id_ed25519 id_rsa.old .ssh/config C:\\Users\\me\\.ssh\\known_hosts .gnupg/secring.gpg .kube/config
  .npmrc .netrc _netrc .pgpass .my.cnf .htpasswd .git-credentials .aws/credentials .docker/config.json .pypirc
  credentials.json secrets.yml config/secrets.prod.yaml .streamlit/secrets.toml db-credentials.ini passwords.txt
  client_secret_123.apps.json service-account.json serviceAccountKey.json my-firebase-adminsdk-x1.json
  db_password.txt secrets/db_password bot-token.txt kubeconfig k8s/kubeconfig.yaml prod.kubeconfig android/key.properties
  prod.tfvars terraform.tfstate terraform.tfstate.backup secret.yaml
  .vscode/sftp.json sftp-config.json .ftpconfig .env_old .env-prod .env~ .history/.env_20260412103015 server.key.bak
  .netrc.old .history/credentials_20260412103015.json .dev.vars`;

/**
 * Near misses of the patterns. `.env.example.bak` loses `.bak` first and is then known as a
 * template; `secrets/seal.ts` has an ending, while in a `secrets` folder only names without a dot
 * count.
 */
const NO_SECRET = `
  .env.example .env.sample .env.template .env.dist .env.local.example .env_example .env.example.bak example.env secrets.example.json
  credentials.json.example src/environment.ts env.d.ts id_rsa.pub keys.json key.ts keyboard.json monkey.js
  bin/reset-password secrets/seal.ts kubeconfig.go gradle.properties key.properties.example secrets.ts src/secrets/files.ts credentials.tsx Secret.java password.json forgot-password.html passwords.php
  secret-santa.json token.go tokens.json tokenizer.json public.crt .github/workflows/ci.yml .gitignore .dockerignore
  docker-compose.yml package.json settings.json environments/prod.yml test_credentials.py variables.tf`;

/**
 * Splits at any blank, so a name that contains one needs the list below.
 */
const namesIn = (table: string): string[] => table.trim().split(/\s+/);

const WITH_BLANKS = [
  'Downloads/Chrome Passwords.csv',
  'credentials (1).json',
  'client_secret_123 (2).json',
  'ann_accessKeys.csv',
  'github-recovery-codes.txt',
  'Passwoerter.txt',
  // As a Mac writes it.
  'Passwörter.txt'.normalize('NFD'),
  'Passwörter Praxis.txt',
  'passwords-2026.txt',
  'Passwords.xlsx',
  'Kennwörter.docx',
  'Passwortliste.txt',
  'ai-history-1798813856587.json',
  'mots de passe.txt',
  '.env copy',
  'secrets - Kopie.yml',
];
it.each([...namesIn(SECRET), ...WITH_BLANKS])('%s holds secrets', (path) =>
  expect(isSecretFile(path)).toBe(true),
);
// The empty path is added by hand, as splitting cannot yield it.
it.each([...namesIn(NO_SECRET), ''])('"%s" is a file like any other', (path) =>
  expect([isSecretFile(path), isBlockedPath(path)]).toEqual([false, false]),
);

// Blanks at the ends, backslashes and capitals are evened out before the comparison. A folder must
// match as a whole: `vendor` does, `vendors` does not.
it.each([
  [' .git\\config ', true],
  ['Vendor/lib/a.php', true],
  ['node_modules/x/index.php', true],
  ['node_modules', true],
  ['vendors/a.php', false],
])('%s holds none, and is left out: %s', (path, isLeftOut) =>
  expect([isSecretFile(path), isBlockedPath(path)]).toEqual([false, isLeftOut]),
);
