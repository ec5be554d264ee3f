/** Files that do more than stand there: whoever changes one unseen changes more than the project. */
import type { Wish } from '../prompt/wish.ts';
import { isSecretFile } from '../secrets/files.ts';

interface Danger {
  /** What the person reads beside the file. */
  readonly why: string;
  readonly files: { readonly test: (place: string) => boolean };
  /**
   * A prompt that speaks of this in the person's own words may want such files, so that they are ticked and nothing waits with
   * them. The person looks at them all the same: many speak of rules, agents and CDs and mean none of this.
   */
  readonly wanted?: RegExp;
}

/** On a Mac "ſ" is as good as "s" in a name, hence the "u". */
const DANGERS: readonly Danger[] = [
  { why: 'it may hold secrets', files: { test: isSecretFile } },
  {
    // Hooks, what their keepers start, and where a push sends large files.
    why: 'git acts on it by itself',
    files:
      /(?:^|\/)(?:\.(?:husky|lefthook)(?:\/|$)|\.lfsconfig$|\.?(?:lefthook(?:-local)?|pre-commit-config|lint-?staged(?:rc|\.config)|overcommit)(?:\.\w+)?$)/iu,
  },
  {
    // Neither git nor a search looks there, and any program of the project takes what it finds.
    why: 'it would pass for an installed package',
    files: /(?:^|\/)(?:node_modules|site-packages|vendor|\.?venv)\//iu,
  },
  {
    // With all the secrets that the server keeps for the project.
    why: 'runs on the server after a push',
    files:
      /(?:^|\/)(?:\.(?:github|gitea|forgejo)\/(?:workflows|actions)\/|\.(?:circleci|woodpecker|buildkite)\/|\.?(?:gitlab-ci|travis|drone|woodpecker|azure-pipelines|bitbucket-pipelines)\.ya?ml$|jenkinsfile$)/iu,
    wanted:
      /\b(?:ci|cd|pipelines?|workflows?|github[ -]actions?|gitlab|circleci|travis|jenkins\w*|deploy\w*|continuous)\b/i,
  },
  {
    // As if the person had said it.
    why: 'goes along with your later prompts',
    files: /^(?:\.qav\/|agents\.md$|\.cursorrules$|\.cursor\/rules(?:\/|$))/iu,
    wanted: /\b(?:agents|rules?|cursorrules|qav|memories)\b/i,
  },
  {
    // Editors and shells start what stands in these as soon as they open, and others' agents obey them.
    why: 'other programs act on it by themselves',
    files:
      /(?:^|\/)(?:\.vscode\/(?:tasks|settings)\.json$|\.(?:idea|zed|claude)\/|\.rprofile$|(?:[\w.]+_)?profile\.ps1$|(?:claude|gemini|copilot-instructions)\.md$)|\/agents\.md$|\.code-workspace$/iu,
  },
];

interface FoundDanger extends Pick<Danger, 'why'> {
  readonly isWanted: boolean;
  /** Whoever brings along what nobody has spoken of may follow a stranger's orders. */
  readonly isSuspicious: boolean;
}

/** The first danger of a change that touches these places. */
export function dangerOf(places: readonly string[], { parts, isMixed }: Wish): FoundDanger | undefined {
  const found = DANGERS.find(({ files }) => places.some((place) => files.test(place)));
  if (!found) return undefined;
  const { why, wanted } = found;
  const isSpokenOf = parts.some(({ text, rulesOut }) => !rulesOut && wanted?.test(text));
  return { why, isWanted: isSpokenOf && !isMixed, isSuspicious: wanted !== undefined && !isSpokenOf };
}
