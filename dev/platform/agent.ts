/**
 * The agent of the local platform: it understands a few plain sentences, enough to see a prompt's whole way
 * on a fresh machine. It only says what it knows: a command's outcome is the one that came back, and whether a
 * change is made is the person's decision.
 */
import type { StreamEvent } from './answers.ts';

/**
 * Every field may be absent, so the readers fall back to an empty prompt and to no shown files.
 */
interface ChatRequest {
  readonly message?: string;
  readonly context?: {
    readonly active_file?: SourceFile | null;
    readonly files?: readonly SourceFile[];
  };
}

interface SourceFile {
  readonly path: string;
  readonly content: string;
}

/**
 * One shape for the outcome of commands, device questions and other tools. Which fields are set
 * decides the wording in `describeResult`, and an absent result counts as an empty object there.
 */
interface ToolResult {
  readonly ok?: boolean;
  readonly user_denied?: boolean;
  readonly exit_code?: number | null;
  readonly stdout?: string;
  readonly stderr?: string;
  readonly content?: string;
  readonly response_tail?: string;
  readonly error?: string;
}

/**
 * One of the two ids names the pause being resumed. An `approved` that is present, even as false,
 * marks the answer to a web search instead.
 */
interface ResumeRequest {
  readonly serial_id?: string;
  readonly terminal_id?: string;
  readonly approved?: boolean;
  readonly result?: ToolResult;
}

const HELP =
  'This is the local platform, which understands only a few sentences: "create hello.html with a heading", "change the heading in hello.html to Welcome", "replace red with blue in style.css", "delete hello.html", "run node --version".';

/**
 * Each agent has its own maps and counter, which live in memory as long as it does. `answerPrompt`
 * fills them and `resume` takes the waiting commands out again, so both calls must go to the same
 * agent.
 */
export function createAgent() {
  /** What it wrote itself, for a later change when the request does not show the file. */
  const written = new Map<string, string>();
  /** The commands that it waits for, by the id of the pause. */
  const commands = new Map<string, string>();
  // Terminal and serial pauses share this counter as they share the map: after `term_1` comes
  // `serial_2`.
  let lastPause = 0;

  // What the request shows wins over the agent's own copy, as the person may have edited the file
  // since. An empty file counts as found; undefined means that neither source has it.
  function findFile(path: string, { context }: ChatRequest): string | undefined {
    const shown = [context?.active_file, ...(context?.files ?? [])];
    return shown.find((file) => file?.path === path)?.content ?? written.get(path);
  }

  /** `pattern` matches the whole sentence; `answer` gets its groups. */
  const SENTENCES: readonly {
    /**
     * The order of the list matters, because the first match answers. "replace run with walk in
     * a.txt" also fits the pattern for running a command further down, so the narrower sentences
     * have to stay above it.
     */
    readonly pattern: RegExp;
    readonly answer: (groups: string[], request: ChatRequest) => StreamEvent[];
  }[] = [
    {
      pattern: /^Fix this terminal error\b/,
      // The pattern saw one line only, but the shell's output stands on others, so the whole
      // message is passed on.
      answer: (_, { message = '' }) => [final(explainShellError(message))],
    },
    {
      pattern: /^\[QAV_(ASK_RUN_SUCCESS|ASK_RUN_FAILURE|DEBUG_MODE)\]/,
      answer: ([tag], { message = '' }) => [final(explainOutput(message, tag === 'ASK_RUN_FAILURE'))],
    },
    {
      pattern:
        /\b(?:create|make|add|write)\s+(?:(?:an?|the|new|small|simple|file|page|script|called|named)\s+)*([\w./-]+\.\w+)(?:\s+with\s+(.+))?/i,
      // For "create hello.html with a heading" the groups are `hello.html` and `a heading`. The
      // content is remembered at once, so that a following "change the heading" finds it even if
      // the request shows no file.
      answer([path = '', wish = '']) {
        const content = compose(path, wish);
        written.set(path, content);
        return [
          {
            type: 'status',
            status: 'loading',
            kind: 'edit',
            tool: 'create_file',
            path,
            message: `Creating ${path}`,
          },
          { type: 'status', status: 'success', kind: 'edit', tool: 'create_file', path, file_existed: false },
          final(`I created ${path}.`, { type: 'create_file', path, content }),
        ];
      },
    },
    {
      pattern: /\bchange\s+the\s+(heading|title)\s+(?:in|of)\s+([\w./-]+\.\w+)\s+to\s+(.+)/i,
      answer([what = '', path = '', wish = ''], request) {
        const tag = what.toLowerCase() === 'title' ? 'title' : 'h1';
        // Takes the first such element with its attributes and line breaks. If the file or the
        // element is missing, `old` is undefined and `replace` tells which of the two it was.
        const [old] =
          new RegExp(`<${tag}\\b[^>]*>[\\s\\S]*?</${tag}>`).exec(findFile(path, request) ?? '') ?? [];
        // The wish becomes markup here, so its signs are escaped; the plain replacement below
        // passes its text on unchanged.
        return replace(path, old, `<${tag}>${escapeHtml(unquote(wish))}</${tag}>`, what, request);
      },
    },
    {
      pattern: /\breplace\s+(.+?)\s+with\s+(.+?)\s+in\s+([\w./-]+\.\w+)/i,
      answer([old = '', wish = '', path = ''], request) {
        return replace(path, unquote(old), unquote(wish), `text "${unquote(old)}"`, request);
      },
    },
    {
      pattern: /\bdelete\s+(?:the\s+)?(?:file\s+)?([\w./-]+\.\w+)/i,
      answer([path = '']) {
        // Without this, a later change to the path would still find the deleted text.
        written.delete(path);
        return [final(`I propose to delete ${path}.`, { type: 'delete_file', path })];
      },
    },
    {
      pattern: /\bask\s+(?:the|my)\s+(?:device|board|sensor)\s+(.+)/i,
      answer: ([wish = '']) => askDevice(unquote(wish)),
    },
    {
      pattern: /^debug this hardware|\bsensor\b.*\bread(?:s|ing)?\b/i,
      answer: () => askDevice('SENSORS?'),
    },
    {
      pattern: /\brun\s+(`[^`]+`|.+)/i,
      answer([wish = '']) {
        const terminal_id = `term_${++lastPause}`;
        // A command in backticks ends at the closing one, otherwise it is the rest of the line.
        // `unquote` turns "node --version." into "node --version", but leaves "ls ." alone because
        // a space precedes its dot.
        const command = unquote(wish);
        // The resume request brings only the id, so the command's text has to be kept for the
        // final answer.
        commands.set(terminal_id, command);
        return [
          { type: 'status', status: 'loading', kind: 'narrate', message: `I would like to run ${command}.` },
          { type: 'terminal_request', terminal_id, command, pending_actions: [] },
          { type: 'awaiting_terminal', terminal_id },
        ];
      },
    },
  ];

  // Works like the request for a command: the question is kept under the pause's id, and the
  // stream ends waiting until `resume` is called with that id.
  function askDevice(data: string): StreamEvent[] {
    const serial_id = `serial_${++lastPause}`;
    commands.set(serial_id, data);
    return [
      { type: 'status', status: 'loading', kind: 'narrate', message: 'I would like to ask the device.' },
      { type: 'serial_request', serial_id, data, line_ending: 'lf', wait_ms: 1000 },
      { type: 'awaiting_serial', serial_id },
    ];
  }

  // Proposes a change of the first occurrence of `old`; `what` only names it in the refusal. The
  // changed text is remembered too, so that further changes build on it when the request does not
  // show the file.
  function replace(
    path: string,
    old: string | undefined,
    wanted: string,
    what: string,
    request: ChatRequest,
  ): StreamEvent[] {
    const content = findFile(path, request);
    if (content === undefined) return [final(`I cannot see ${path}. Open it and ask again.`)];
    // The check for an empty `old` is needed because every text includes the empty string.
    if (!old || !content.includes(old)) return [final(`I found no ${what} in ${path}.`)];
    // A function as replacement keeps signs such as `$&` in the wanted text literal; a string
    // would have them expanded.
    written.set(
      path,
      content.replace(old, () => wanted),
    );
    return [
      { type: 'status', status: 'success', kind: 'read', tool: 'read_file', path },
      final(`I propose this change to ${path}.`, {
        type: 'apply_edit',
        file: path,
        original_snippet: old,
        new_snippet: wanted,
      }),
    ];
  }

  return {
    answerPrompt(request: ChatRequest): StreamEvent[] {
      // What the application adds to a prompt stands on lines of its own.
      for (const line of (request.message ?? '').split('\n')) {
        // Lines come before sentences: an earlier line that fits any pattern wins over a later
        // line that fits one higher in the list.
        for (const { pattern, answer } of SENTENCES) {
          // A failed match gives an empty list, so `whole` is undefined. Optional groups can be
          // undefined as well, which is why the answers give theirs defaults.
          const [whole, ...groups] = pattern.exec(line.trim()) ?? [];
          if (whole) return answer(groups, request);
        }
      }
      return [final(HELP)];
    },

    /** Goes on after a tool call that the application ran or refused. */
    resume({ terminal_id, serial_id, approved, result = {} }: ResumeRequest): StreamEvent[] {
      const pause = terminal_id ?? serial_id ?? '';
      const command = commands.get(pause);
      // A pause is used up by its first answer. A second one with the same id finds no command and
      // speaks of "The tool".
      commands.delete(pause);
      // Only a successful reading is explained as the device's words; a failed or declined one
      // goes on to `describeResult`.
      if (serial_id && result.ok) return [final(explainDevice(result.response_tail ?? ''))];
      if (approved !== undefined) {
        return [final(approved ? 'The local platform cannot search the web.' : 'I did not search the web.')];
      }
      return [final(describeResult(command ? `"${command}"` : 'The tool', result))];
    },
  };
}

/** Of a run or a debug session, which the prompt quotes. */
function explainOutput(prompt: string, hasFailed: boolean): string {
  // The match is greedy: it runs from the first fence to the last, so fences inside the output do
  // not cut it short.
  const [, output = ''] = /```\n([\s\S]*)\n```/.exec(prompt) ?? [];
  // Blank lines and the bracketed run, process and debug notes are dropped, so that the last line
  // is one of the program's own.
  const lines = output.split('\n').filter((line) => line.trim() && !/^\[(run|process|debug)\b/.test(line));
  if (!hasFailed) return `It ran without a failure. Its last line: \`${lines.at(-1) ?? '(none)'}\``;
  // The first line that sounds like an error is preferred, as later ones often follow from it.
  // Without one, the last line has to do.
  const error = lines.find((line) => /error|exception|undefined|cannot/i.test(line)) ?? lines.at(-1);
  return `It failed with \`${error?.trim() ?? 'no word'}\`. The local platform knows no more than that.`;
}

/** By the output that the prompt holds. */
function explainShellError(prompt: string): string {
  // From "bash: foo: command not found" this takes `foo`, the word right before the message.
  const [, program] = /(\S+): command not found/i.exec(prompt) ?? [];
  if (program) return `The shell knows no program "${program}". Check its spelling, or install it.`;
  const [, file] = /(\S+): permission denied/i.exec(prompt) ?? [];
  if (file) return `You may not run or open ${file}. For a program of yours, \`chmod +x ${file}\` allows it.`;
  return 'I see no error in this output that I know.';
}

/** Says only what the device has said, and what is known of such a value. */
function explainDevice(said: string): string {
  const quoted = `The device says:\n\n\`\`\`\n${said.trim()}\n\`\`\``;
  // The word boundary lets -127 and -127.00 through, but not -1270.
  if (!/-127\b/.test(said)) return quoted;
  return `${quoted}\n\n-127 is no temperature: the sensor did not answer. Check its wiring and the pull-up resistor on its data line.`;
}

/**
 * The order of the checks is the rule: a refusal comes first, then success, then an exit code. A
 * null exit code is no number, so it ends in the last sentence, with the error if there is one.
 */
function describeResult(what: string, result: ToolResult): string {
  const output = [result.stdout, result.stderr, result.content, result.response_tail]
    .map((text) => text?.trim())
    .filter(Boolean)
    .join('\n');
  const quoted = output ? `\n\n\`\`\`\n${output}\n\`\`\`` : '';
  if (result.user_denied) return `${what} did not run: you declined it.`;
  if (result.ok) return output ? `${what} ran and printed:${quoted}` : `${what} ran and printed nothing.`;
  if (typeof result.exit_code === 'number')
    return `${what} failed with exit code ${result.exit_code}.${quoted}`;
  return `${what} did not run: ${result.error || 'no reason was given'}`;
}

/**
 * The chat text comes after the proposed actions, and a single action is enough to make the mode
 * `tool`.
 */
const final = (text: string, ...actions: StreamEvent[]): StreamEvent => ({
  type: 'final',
  actions: [...actions, { type: 'chat', text }],
  response_text: text,
  agent_mode: actions.length ? 'tool' : 'chat',
});

/** A small file that fits its kind; the wish may name the text after "heading" or in quotes. */
function compose(path: string, wish: string): string {
  // Quoted text goes first: `a heading "Good day"` gives Good day. Otherwise "a heading that says
  // Welcome" gives Welcome, and a bare "a heading" has nothing after the word, so it becomes
  // Hello.
  const [, quoted] = /["“'](.+?)["”']/.exec(wish) ?? [];
  const [, named] =
    /\b(?:heading|title|text|message)\s+(?:of\s+|that says\s+|saying\s+)?(.+)/i.exec(wish) ?? [];
  const text = quoted ?? (named ? unquote(named) : 'Hello');
  const kind = path.slice(path.lastIndexOf('.') + 1).toLowerCase();
  if (kind === 'html') {
    const shown = escapeHtml(text);
    return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <title>${shown}</title>
  </head>
  <body>
    <h1>${shown}</h1>
  </body>
</html>
`;
  }
  // JSON's quoting makes the text a valid string literal, whatever quotes or backslashes it holds.
  if (kind === 'js' || kind === 'ts' || kind === 'mjs') return `console.log(${JSON.stringify(text)});\n`;
  if (kind === 'py') return `print(${JSON.stringify(text)})\n`;
  return kind === 'md' ? `# ${text}\n` : `${text}\n`;
}

/** Without the quotes around it and without the full stop of its sentence. */
const unquote = (text: string): string =>
  text
    .trim()
    .replace(/([^\s.])[.!]$/, '$1')
    .replace(/^["“'`](.+)["”'`]$/, '$1');

/**
 * All signs are replaced in one pass, so the `&` of a new reference is not escaped again: `<`
 * becomes `&#60;`. Single quotes stay as they are, so attributes need double ones.
 */
export const escapeHtml = (text: string): string =>
  text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);
