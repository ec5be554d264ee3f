/** What kind of file a name stands for, and the few letters that show it. */

const SHORT_LABELS = {
  js: 'JS',
  ts: 'TS',
  react: 'R',
  php: 'PHP',
  py: 'PY',
  java: 'JV',
  sql: 'SQL',
  json: '{}',
  css: 'CSS',
  html: 'HTML',
  md: 'MD',
  xml: 'XML',
  yaml: 'YML',
  terraform: 'TF',
  kubernetes: 'K8',
  ansible: 'AN',
  github: 'GH',
  vue: 'V',
  svelte: 'SV',
  graphql: 'GQ',
  proto: 'PR',
  solidity: 'SOL',
  shell: 'SH',
  powershell: 'PS',
  lua: 'LU',
  perl: 'PL',
  scala: 'SC',
  elixir: 'ex',
  haskell: 'hs',
  erlang: 'erl',
  clojure: 'clj',
  ocaml: 'ml',
  r: 'R',
  c: 'c',
  cpp: 'C++',
  cs: 'C#',
  go: 'GO',
  rust: 'RS',
  rails: 'RL',
  swift: 'SW',
  kotlin: 'KT',
  dart: 'D',
  config: 'CF',
  lock: 'LK',
  image: 'IM',
  text: 'TXT',
  docker: 'DK',
  env: 'ENV',
  laravel: 'LV',
  maven: 'MV',
  gradle: 'GR',
  spring: 'SP',
  dockercompose: 'DC',
  helm: 'HM',
  django: 'DJ',
  pip: 'PIP',
  gem: 'GM',
  flask: 'FL',
  node: 'N',
  vite: 'V',
  webpack: 'WP',
  tailwind: 'tw',
  next: 'NX',
  nuxt: 'NU',
  angular: 'NG',
  generic: 'F',
} as const;

/**
 * Taken from the keys of the table above, so a rule for a kind without a label does not compile.
 */
export type FileIconKind = keyof typeof SHORT_LABELS;

/**
 * The same table under a wider type: whoever reads it gets a plain string for each kind, and not
 * the exact letters.
 */
export const FILE_ICON_SHORT_LABELS: Readonly<Record<FileIconKind, string>> = SHORT_LABELS;

/** Icons that the settings explain. */
export const SETTINGS_ICON_LEGEND_ITEMS: readonly (readonly [FileIconKind, string])[] = [
  ['react', 'React (.tsx, .jsx)'],
  ['laravel', 'Laravel (artisan, composer.json)'],
  ['node', 'Node (package.json, lockfiles)'],
  ['vue', 'Vue (.vue)'],
  ['next', 'Next (next.config.*)'],
  ['tailwind', 'Tailwind (tailwind.config.*)'],
  ['kubernetes', 'Kubernetes (k8s/kubernetes files)'],
  ['terraform', 'Terraform (.tf, .tfvars)'],
  ['ansible', 'Ansible (playbook.yml)'],
  ['github', 'GitHub (.github/workflows)'],
];

/** A kind and the names or extensions that stand for it, in lower case. */
type Rule = readonly [FileIconKind, string];

/**
 * Spreads each rule into one entry per word: `js mjs cjs` becomes three entries that lead to `js`.
 * A word listed twice in one table keeps its last kind. Words stand apart by exactly one space: a
 * second one would add an empty word, and that is the extension of every name without a dot.
 */
const kindsOf = (rules: readonly Rule[]): ReadonlyMap<string, FileIconKind> =>
  new Map(rules.flatMap(([kind, words]) => words.split(' ').map((word) => [word, kind] as const)));

/**
 * Whole names, looked up before all else. So `package.json` is `node` though its extension says
 * `json`, and `composer.lock` is `laravel` and not `lock`.
 */
const BY_NAME = kindsOf([
  ['laravel', 'artisan composer.json composer.lock'],
  ['maven', 'pom.xml'],
  ['gradle', 'build.gradle build.gradle.kts gradle.properties'],
  ['spring', 'application.properties application.yml application.yaml'],
  ['dockercompose', 'docker-compose.yml docker-compose.yaml compose.yml compose.yaml'],
  ['helm', 'chart.yaml values.yaml values.yml'],
  ['django', 'manage.py'],
  ['pip', 'requirements.txt pyproject.toml poetry.lock pipfile pipfile.lock'],
  ['gem', 'gemfile gemfile.lock rakefile'],
  ['rails', 'config.ru'],
  ['flask', 'app.py wsgi.py'],
  ['node', 'package.json package-lock.json pnpm-lock.yaml yarn.lock'],
  ['vite', 'vite.config.js vite.config.ts'],
  ['webpack', 'webpack.config.js webpack.config.ts'],
  ['tailwind', 'tailwind.config.js tailwind.config.ts'],
  ['next', 'next.config.js next.config.mjs next.config.ts'],
  ['nuxt', 'nuxt.config.js nuxt.config.ts'],
  ['angular', 'angular.json'],
  ['docker', 'dockerfile'],
  ['env', '.env'],
]);

/** Tried in this order: an extension that says much comes before a word in the name, others after it. */
const BY_PATTERN: readonly (readonly [FileIconKind, RegExp])[] = [
  ['docker', /\.dockerfile$/],
  ['env', /^\.env\./],
  ['ansible', /playbook\.ya?ml$/],
  ['terraform', /\.tf\.json$/],
  ['lock', /lock\.(json|yaml)$/],
];

/**
 * These extensions win over a word in the name: `ansible.yml` stays `yaml`. An extension that
 * should yield to such a word belongs in `BY_OTHER_EXTENSION`.
 */
const BY_EXTENSION = kindsOf([
  ['js', 'js mjs cjs'],
  ['ts', 'ts'],
  ['react', 'tsx jsx'],
  ['php', 'php phtml'],
  ['py', 'py'],
  ['java', 'java'],
  ['sql', 'sql psql mysql'],
  ['json', 'json jsonc'],
  ['css', 'css scss sass less'],
  ['html', 'html htm'],
  ['md', 'md markdown mdx'],
  ['xml', 'xml svg'],
  ['yaml', 'yaml yml'],
  ['terraform', 'tf tfvars hcl'],
  ['kubernetes', 'kubeconfig'],
]);

/**
 * Found anywhere in the name, except for `.github`, which has to begin it. `deploy-k8s.sh` becomes
 * `kubernetes` here, before `sh` can make it `shell`.
 */
const BY_WORD: readonly (readonly [FileIconKind, RegExp])[] = [
  ['kubernetes', /k8s|kubernetes/],
  ['ansible', /ansible/],
  ['github', /^\.github/],
];

/**
 * Asked last, when no word has matched: `site.toml` is `config`, but `ansible.toml` has become
 * `ansible` by then.
 */
const BY_OTHER_EXTENSION = kindsOf([
  ['vue', 'vue'],
  ['svelte', 'svelte'],
  ['graphql', 'graphql gql'],
  ['proto', 'proto'],
  ['solidity', 'sol'],
  ['shell', 'sh bash zsh fish'],
  ['powershell', 'ps1'],
  ['lua', 'lua'],
  ['perl', 'pl'],
  ['scala', 'scala'],
  ['elixir', 'ex exs'],
  ['haskell', 'hs'],
  ['erlang', 'erl'],
  ['clojure', 'clj cljs'],
  ['ocaml', 'ml mli'],
  ['r', 'r'],
  ['c', 'c'],
  ['cpp', 'cc cpp cxx hpp hh h ino'],
  ['cs', 'cs'],
  ['go', 'go'],
  ['rust', 'rs'],
  ['rails', 'rb'],
  ['swift', 'swift'],
  ['kotlin', 'kt'],
  ['dart', 'dart'],
  ['config', 'ini conf config toml properties'],
  ['lock', 'lock'],
  ['image', 'png jpg jpeg gif webp ico bmp'],
  ['text', 'txt log rtf'],
]);

/**
 * Goes from the most exact rule to the loosest and always ends with a kind, so that callers need
 * no case for unknown files.
 */
export function getFileIconKind(fileName: string): FileIconKind {
  // The tables and patterns are in lower case: `Dockerfile` and `Chart.yaml` are found only this
  // way.
  const name = fileName.toLowerCase();
  // Only what follows the last dot counts: `app.test.ts` gives `ts`. A name without a dot, such as
  // `README`, gives an empty text, which no table holds, and ends as `generic`.
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1) : '';
  // The first pattern that fits decides, so their order matters. None has the `g` flag, with which
  // `test` would remember a place from one name to the next.
  const matching = (rules: typeof BY_PATTERN) => rules.find(([, pattern]) => pattern.test(name))?.[0];
  // Each step is tried only if those before it found nothing. `main.tf.json` is no known name, but
  // fits a pattern and is `terraform`; asked by extension first, it would be `json`.
  return (
    BY_NAME.get(name) ??
    matching(BY_PATTERN) ??
    BY_EXTENSION.get(extension) ??
    matching(BY_WORD) ??
    BY_OTHER_EXTENSION.get(extension) ??
    'generic'
  );
}
