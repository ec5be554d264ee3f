/** The editor's language ids by file name. */

const BY_EXTENSION: Readonly<Record<string, string>> = {
  javascript: 'js jsx mjs cjs',
  typescript: 'ts tsx',
  json: 'json jsonc webmanifest',
  html: 'html htm vue svelte astro',
  css: 'css',
  scss: 'scss sass',
  less: 'less',
  php: 'php',
  python: 'py',
  java: 'java',
  c: 'c',
  cpp: 'cpp cc cxx h hh hpp ino',
  go: 'go',
  rust: 'rs',
  shell: 'sh bash zsh fish env',
  markdown: 'md mdx',
  xml: 'xml svg',
  yaml: 'yaml yml',
  sql: 'sql psql mysql',
  ruby: 'rb',
  r: 'r',
  swift: 'swift',
  kotlin: 'kt kts',
  dart: 'dart',
  csharp: 'cs',
  fsharp: 'fs',
  vb: 'vb',
  scala: 'scala',
  elixir: 'ex exs',
  haskell: 'hs',
  erlang: 'erl',
  perl: 'pl',
  lua: 'lua',
  powershell: 'ps1',
  bat: 'bat cmd',
  ini: 'toml ini conf cfg cnf properties service timer socket mount target desktop',
  graphql: 'graphql gql',
  proto: 'proto',
  sol: 'sol',
  ocaml: 'ml mli',
  clojure: 'clj cljs',
  coffeescript: 'coffee',
  latex: 'tex',
};

/**
 * Turns the table round, so that mjs leads to javascript. An extension listed under two ids would
 * go to the later one.
 */
const languages = new Map(
  Object.entries(BY_EXTENSION).flatMap(([id, extensions]) =>
    extensions.split(' ').map((extension) => [extension, id] as const),
  ),
);

/** What runs a script, as its first line says. */
const RUN_BY = /^#!\s*(?:\S*\/env\s+(?:-\S+\s+)*)?(?:\S*\/)?([a-z]+)/;
/**
 * Programs whose names are no extension above; bash, php and lua are found in the other map by the
 * same word.
 */
const INTERPRETERS = new Map(
  Object.entries({
    dash: 'shell',
    ksh: 'shell',
    node: 'javascript',
    perl: 'perl',
    python: 'python',
    ruby: 'ruby',
  }),
);

/** "plaintext" where neither the name nor the first line says anything. */
export function detectLanguage(fileName: string, text = ''): string {
  const name = fileName.toLowerCase();
  if (name === 'dockerfile' || name === 'makefile') return name;
  // Behind its last dot .env.local has only "local", which no language lists.
  if (name === '.env' || name.startsWith('.env.')) return 'shell';
  // The match ends before the first character that is no small letter, so python3 gives python.
  const program = RUN_BY.exec(text)?.[1] ?? '';
  // Without a dot lastIndexOf gives -1 and the slice starts at 0: a file named go counts as its
  // own extension.
  const ending = name.slice(name.lastIndexOf('.') + 1);
  // The extension goes first: a .py file stays python even if its first line names node.
  return languages.get(ending) ?? INTERPRETERS.get(program) ?? languages.get(program) ?? 'plaintext';
}
