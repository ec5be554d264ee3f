/** In which language a file is written, by its name: the editor's ids, and those of languages that it does not colour. */
import { basename } from './paths.ts';

/** Endings, and names without one. */
const BY_EXTENSION: Readonly<Record<string, string>> = {
  javascript: 'js jsx mjs cjs gs',
  typescript: 'ts tsx mts cts',
  json: 'json jsonc webmanifest',
  html: 'html htm vue svelte astro ejs erb hbs twig liquid njk j2 cshtml razor handlebars mustache jsp asp aspx ascx ftl eex heex',
  css: 'css',
  scss: 'scss sass',
  less: 'less',
  php: 'php phtml',
  python: 'py pyi pyx pyw rpy',
  java: 'java pde',
  c: 'c',
  cpp: 'cpp cc cxx h hh hpp ino cu cuh',
  go: 'go go.mod',
  rust: 'rs',
  shell: 'sh bash zsh fish env',
  markdown: 'md mdx rmd qmd',
  xml: 'xml svg xsd xsl xslt xaml csproj vbproj fsproj resx',
  yaml: 'yaml yml',
  sql: 'sql psql mysql',
  ruby: 'rb rake config.ru gemspec jbuilder gemfile rakefile podfile vagrantfile',
  r: 'r',
  swift: 'swift',
  kotlin: 'kt kts',
  dart: 'dart',
  csharp: 'cs csx',
  fsharp: 'fs fsx',
  vb: 'vb vbs bas',
  scala: 'scala sbt',
  elixir: 'ex exs',
  haskell: 'hs',
  erlang: 'erl hrl',
  perl: 'pl pm',
  lua: 'lua',
  powershell: 'ps1 psm1',
  bat: 'bat cmd',
  ini: 'toml ini gitignore dockerignore editorconfig conf cfg cnf properties service timer socket mount target desktop pipfile requirements.txt',
  graphql: 'graphql gql',
  proto: 'proto',
  sol: 'sol',
  ocaml: 'ml mli',
  clojure: 'clj cljs cljc edn',
  coffeescript: 'coffee',
  latex: 'tex',
  dockerfile: 'dockerfile',
  makefile: 'makefile mk',
  cmake: 'cmake cmakelists.txt',
  groovy: 'groovy gradle jenkinsfile',
  hcl: 'tf hcl',
  julia: 'jl',
  stata: 'do ado',
  sas: 'sas',
  spss: 'sps',
  zig: 'zig',
  nim: 'nim',
  elm: 'elm',
  crystal: 'cr',
  nix: 'nix',
  objectivec: 'm',
  pascal: 'pas dpr',
  fortran: 'f f90 f95',
  cobol: 'cob cbl',
  ada: 'adb ads',
  lisp: 'lisp el scm rkt',
  tcl: 'tcl',
  assembly: 'asm s',
  verilog: 'v sv',
  vhdl: 'vhd vhdl',
  glsl: 'glsl vert frag hlsl wgsl shader',
  gdscript: 'gd',
  prisma: 'prisma',
  pug: 'pug',
  stylus: 'styl',
  restructuredtext: 'rst',
  asciidoc: 'adoc',
  apex: 'cls trigger',
  applescript: 'applescript',
  autohotkey: 'ahk',
  autoit: 'au3',
  bicep: 'bicep',
  d: 'd',
  gherkin: 'feature',
  godot: 'tscn',
  haml: 'haml slim',
  haxe: 'hx',
  openscad: 'scad',
  plsql: 'pks pkb',
  qml: 'qml',
  robotframework: 'robot',
  st: 'st scl tcpou',
  urdf: 'urdf xacro',
};

const languages = new Map(
  Object.entries(BY_EXTENSION).flatMap(([id, extensions]) =>
    extensions.split(' ').map((extension) => [extension, id] as const),
  ),
);

/** What runs a script, as its first line says. */
const RUN_BY = /^#!\s*(?:\S*\/env\s+(?:-\S+\s+)*)?(?:\S*\/)?([a-z]+)/;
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
  if (name === '.env' || name.startsWith('.env.')) return 'shell';
  const [kind = ''] = /^\w+file(?=\.)/.exec(name) ?? [];
  const byName =
    languages.get(name) ?? languages.get(name.slice(name.lastIndexOf('.') + 1)) ?? languages.get(kind);
  if (byName) return byName;
  const program = RUN_BY.exec(text)?.[1] ?? '';
  return INTERPRETERS.get(program) ?? languages.get(program) ?? 'plaintext';
}

/** That of code in a text, which stands there by its name or by the ending of its files. */
export function languageNamed(name: string): string {
  const byEnding = detectLanguage(`.${name}`);
  return byEnding === 'plaintext' ? name.toLowerCase() : byEnding;
}

/** Pictures, sounds, programs and the like, by name. */
export const NO_TEXT =
  /\.(?:png|jpe?g|gif|webp|avif|bmp|ico|pdf|zip|gz|tar|mp[34]|wav|ogg|mov|avi|webm|woff2?|[ot]tf|eot|exe|dll|so)$/i;

/** Letters, notes, lists and settings are written in these. */
const TEXTS: ReadonlySet<string> = new Set(
  'plaintext markdown json xml yaml ini sql restructuredtext asciidoc latex'.split(' '),
);

/** What a program is made of, with and for. */
const MANIFESTS =
  /^(?:(?:package|composer|deno|angular|vercel|firebase|[jt]sconfig.*)\.json|(?:docker-)?compose(?:\.[\w-]+)?\.ya?ml|application\.(?:ya?ml|properties)|(?:netlify|wrangler|fly)\.toml|\.gitlab-ci\.yml|androidmanifest\.xml|nginx\.conf|(?:cargo|pyproject)\.toml|requirements\.txt|pipfile|pom\.xml|pubspec\.yaml|platformio\.ini|go\.mod|gemfile|makefile|cmakelists\.txt|build\.gradle(?:\.kts)?|setup\.(?:py|cfg)|mix\.exs|package\.swift)$|\.(?:xaml|\w{2}proj)$/;

export const isManifest = (path: string): boolean => MANIFESTS.test(basename(path).toLowerCase());

/** Whether a file is part of a program, as far as its name tells. */
export const isCode = (path: string): boolean =>
  !TEXTS.has(detectLanguage(basename(path))) || isManifest(path);
