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
  shell: 'sh bash zsh fish',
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
  ini: 'toml ini conf properties',
  graphql: 'graphql gql',
  proto: 'proto',
  sol: 'sol',
  ocaml: 'ml mli',
  clojure: 'clj cljs',
  coffeescript: 'coffee',
  latex: 'tex',
};

const languages = new Map(
  Object.entries(BY_EXTENSION).flatMap(([id, extensions]) =>
    extensions.split(' ').map((extension) => [extension, id] as const),
  ),
);

/** "plaintext" for a name that says nothing. */
export function detectLanguage(fileName: string): string {
  const name = fileName.toLowerCase();
  if (name === 'dockerfile' || name === 'makefile') return name;
  if (name === '.env' || name.startsWith('.env.')) return 'shell';
  return languages.get(name.slice(name.lastIndexOf('.') + 1)) ?? 'plaintext';
}
