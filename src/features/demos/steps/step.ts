/** One step of a guided demo: a prompt that types itself, some work, and the answer to it. */
export interface DemoStep {
  /** One sentence that asks for this piece of the project. */
  readonly prompt: string;
  /** Markdown, one or two sentences: what has been built. */
  readonly reply: string;
  /** What it is about, by the beginning of their paths: these files are named as made. */
  readonly files?: readonly string[];
  /** Files of the project that open in the editor, the one in front last. */
  readonly opens?: readonly string[];
  /** `setup` installs the packages, seeds the data and starts the server; `device` connects the virtual serial device. */
  readonly runs?: readonly ('setup' | 'device')[];
}
