/** Files that do more than stand there: whoever changes one unseen changes more than the project. */
import type { Wish } from '../prompt/wish.ts';
import { isSecretFile } from '../secrets/files.ts';

interface Danger {
  /** What the person reads beside the file. */
  readonly why: string;
  readonly files: { readonly test: (place: string) => boolean };
  /**
   * A prompt that speaks of this in the person's own words may want such files, so that they are ticked. The person looks at them
   * all the same: many speak of rules, agents and CDs and mean none of this.
   */
  readonly wanted?: RegExp;
  /** Once it is deleted, nothing comes of it. */
  readonly isGoneWithFile?: true;
}

/** Hidden files that do no more than the project's own code. */
const QUIET =
  /(?<=^|\/)\.(?:(?:git|docker|npm|prettier)ignore|gitattributes|(?:git)?keep|env\.[\w-]+|flaskenv|nvmrc|\w+-?version|editorconfig|[\w-]*(?:fixer|fmt|format(?:ter)?|[lh]int(?:rc|ignore)?|spell|style|tidy)|flake8|golangci|isort|rubocop|(?:babel|browserslist|coverage|firebase|graphql|mocha|nyc|parcel|postcss|prettier|release|sequelize|swc)rc|rspec|eleventy|storybook|vitepress|vscode\/launch|github\/(?:issue|pull_request)_template|changeset|docker|htaccess|nojekyll|streamlit|well-known)(?:\.\w+)*(?=\/|$)/giu;

/**
 * All others tell some program what to do as soon as it sees the folder. Few that do so stand in plain sight. The last of them
 * name an icon, for which Windows signs in at any server.
 */
const ACTED_ON =
  /(?:^|\/)(?:\.[^/]|lefthook|mise\b.*\.toml$|rust-toolchain(?:\.toml)?$|lint-?staged\.config|[\w.]*profile\.ps1$|(?:claude|gemini|agents)\.md$|[^/]*\.code-workspace$|desktop\.ini$|(?:site|user)customize\.py$|directory\.build\.\w+$|[^/]*\.(?:url|scf|(?:library|searchconnector)-ms)$|(?:devenv|flake|shell)\.nix$)/iu;

/** On a Mac "ſ" is as good as "s" in a name, hence the "u". */
const DANGERS: readonly Danger[] = [
  { why: 'it may hold secrets', files: { test: isSecretFile } },
  {
    // Neither git nor a search looks there, and any program of the project takes what it finds.
    why: 'it would pass for an installed package',
    files:
      /(?:^|\/)(?:node_modules|site-packages|vendor|\.?venv|env\/(?:bin|lib|scripts)|lib\/python[\d.]+)\//iu,
  },
  {
    // With all the secrets that the server keeps for the project.
    why: 'runs on the server after a push',
    files:
      /(?:^|\/)(?:\.github\/(?:workflows|actions)\/|\.circleci\/|\.gitlab-ci\.yml$|(?:azure|bitbucket)-pipelines\.yml$|jenkinsfile$)/iu,
    wanted:
      /\b(?:(?:circle)?ci|cd|pipelines?|workflows?|github[ -]actions?|gitlab|jenkins\w*|deploy\w*|continuous)\b/i,
  },
  {
    // As if the person had said it.
    why: 'goes along with your later prompts',
    files: /^(?:\.qav\/|agents\.md$|\.cursorrules$|\.cursor\/rules(?:\/|$))/iu,
    wanted: /\b(?:agents|rules?|cursorrules|qav|memories)\b/i,
  },
  {
    why: 'other programs act on it by themselves',
    files: { test: (place) => ACTED_ON.test(place.replace(QUIET, '')) },
    isGoneWithFile: true,
  },
];

/** The first danger of a change that touches these places. */
export function dangerOf(places: readonly string[], { parts, isMixed }: Wish, isDeletion: boolean) {
  const found = DANGERS.find(
    ({ files, isGoneWithFile }) =>
      !(isDeletion && isGoneWithFile) && places.some((place) => files.test(place)),
  );
  const isWanted = parts.some(({ text, rulesOut }) => !rulesOut && found?.wanted?.test(text));
  return found && { why: found.why, isWanted: isWanted && !isMixed };
}
