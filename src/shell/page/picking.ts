/**
 * What happens in the file dialog. The path in its field always says what will be taken: typing narrows the list, and choosing
 * in the list writes into the field.
 */
import { type ReadonlySignal, signal } from '@preact/signals';
import { createList } from '../../ui/list.ts';
import type { Entry, PickerView, PickerWish } from '../questions.ts';

/** `isSettled`: there is nothing that the host would ask about it. */
export type TellWish = (what: PickerWish, isSettled?: boolean) => void;

export type Picking = ReturnType<typeof createPicking>;

export function createPicking(view: ReadonlySignal<PickerView>, tellWish: TellWish) {
  const text = signal(view.peek().folder + view.peek().name);
  /** What was typed behind the folder; the list shows what begins with it. */
  const typed = signal('');
  const showsHidden = signal(false);
  /** Place of the chosen kind of file; behind the last one stand all files. */
  const filter = signal(0);
  const namesFolder = signal(false);
  /** The folder on show, as the field has it: perhaps `~/` or with a link in it. */
  let shown = view.peek().folder;
  let lastWish: 'typed' | 'chosen' | 'taken' = 'typed';
  /** Keys that choose from the folder that the field names, until that is listed; then undefined. */
  let early: (() => unknown)[] | undefined;
  /** What the host was last asked to take: with an objection the dialog may open anew. */
  let taken = text.peek();
  /** Also once a folder was typed, whose listing suggests no name. */
  let suggested = '';
  const list = createList({
    rows: () => {
      const extensions = view.value.filters[filter.value]?.extensions ?? ['*'];
      return rowsOf(view.value, typed.value, showsHidden.value, extensions);
    },
    keyOf: ({ name }) => name,
  });

  const wish: TellWish = (what, isSettled) => {
    early = [];
    tellWish(what, isSettled);
  };

  /** The host has answered. A folder that was not typed goes into the field; what could not be taken stays there, and gives false. */
  function follow(): boolean {
    const isNew = adopt();
    const keys = early ?? [];
    early = undefined;
    for (const press of keys) press();
    return isNew;
  }

  function adopt(): boolean {
    const { folder, name, problem } = view.peek();
    suggested = name || suggested;
    if (lastWish === 'typed' || (lastWish === 'taken' && problem)) return false;
    shown = folder;
    text.value = folder + name;
    typed.value = '';
    list.go(-1);
    list.scrollTop.value = 0;
    return true;
  }

  /** The file's name, for another folder. */
  function nameToKeep(path: string): string {
    const { pick, separator, name: given } = view.peek();
    // What was typed to find the folder is no name for the file.
    const isSearched = nameIn(path, separator).toLowerCase().startsWith(typed.peek().toLowerCase());
    const name = (!isSearched && typed.peek()) || given || nameIn(text.peek(), separator);
    return pick === 'save' ? name : '';
  }

  function go(path: string): void {
    const { separator } = view.peek();
    lastWish = 'chosen';
    namesFolder.value = false;
    const keep = nameToKeep(path);
    // At once: Enter may come before the host has looked the folder up.
    text.value = (path.endsWith(separator) ? path : path + separator) + keep;
    wish({ show: path, keep });
  }

  const enter = (name: string) => go(view.peek().folder + name);

  /** Where a file is wanted, what one types behind a folder is a name in it. */
  function write(entry: Entry | undefined): void {
    const { pick, folder, separator } = view.peek();
    const isOnTheWay = entry?.isFolder && pick !== 'folder';
    if (entry) text.value = folder + entry.name + (isOnTheWay ? separator : '');
  }

  function take(replace = false): void {
    if (early?.length) return void early.push(() => take(replace));
    const entry = list.current.peek() ?? onlyMatch();
    if (entry?.isFolder && view.peek().pick !== 'folder') return enter(entry.name);
    write(entry);
    lastWish = 'taken';
    taken = text.peek();
    wish({ take: taken, replace }, isNew());
  }

  /** As far as the list tells. */
  function isNew(): boolean {
    const { pick, folder, separator, entries } = view.peek();
    const name = text.peek().startsWith(folder) ? text.peek().slice(folder.length) : text.peek();
    const isThere = entries.some((entry) => entry.name.toLowerCase() === name.toLowerCase());
    return pick === 'save' && nameIn(name, separator) !== '' && !isThere;
  }

  /** What the list has narrowed to, where something is to be opened: its name need not be typed to the end. */
  function onlyMatch(): Entry | undefined {
    const { pick, places, folder, entries } = view.peek();
    const home = places.find(({ label }) => label === 'Home')?.path ?? '~';
    const path = text.peek().replace(/^~(?=[\\/])/, () => home);
    const isListed = typed.peek() !== '' && path === folder + typed.peek();
    const isWhole = entries.some(({ name }) => name === typed.peek());
    const rows = list.rows.peek();
    return pick !== 'save' && isListed && !isWhole && rows.length === 1 ? rows[0] : undefined;
  }

  function type(input: string): void {
    const { folder, separator } = view.peek();
    // Whoever types a point before the suggested ending begins another one.
    const ending = /\.[^.]+$/.exec(suggested)?.[0];
    const written = ending && input.endsWith(`.${ending}`) ? input.slice(0, -ending.length) : input;
    // Whoever types a whole path behind the folder that stands there means that path.
    const behind = written.startsWith(folder) ? written.slice(folder.length) : '';
    const value = /^(?:[/~]|[a-z]:\\)/i.test(behind) ? behind : written;
    text.value = value;
    list.go(-1);
    if (early) early = [];
    const cut = value.length - nameIn(value, separator).length;
    typed.value = value.slice(cut);
    const above = value.slice(0, cut);
    if (above === shown || above === '') return;
    shown = above;
    lastWish = 'typed';
    wish({ show: above });
  }

  /** By a key; the field says what it has come to. */
  function walk(event: KeyboardEvent): boolean {
    if (early) return early.push(() => walk(event)) > 0;
    if (!list.press(event)) return false;
    write(list.current.peek());
    return true;
  }

  /** False where there is nothing to go on with. */
  function complete(): boolean {
    if (early) return early.push(complete) > 0;
    const entry = list.current.peek() ?? (typed.peek() ? list.rows.peek()[0] : undefined);
    if (entry?.isFolder) enter(entry.name);
    else write(entry);
    return entry !== undefined;
  }

  return {
    view,
    text,
    typed,
    showsHidden,
    filter,
    namesFolder,
    list,
    follow,
    go,
    enter,
    write,
    take,
    type,
    walk,
    complete,
    /** The file that the host has refused to write over still stands in the field. */
    mayReplace: (): boolean => view.value.exists === true && text.value === taken,
    createFolder(name: string): void {
      namesFolder.value = false;
      lastWish = 'chosen';
      wish({ create: name, keep: nameToKeep(name) });
    },
  };
}

/** The dialog as it stands narrows by what is typed, by hidden files and by the kind of file. */
function rowsOf(
  view: PickerView,
  typed: string,
  showsHidden: boolean,
  extensions: readonly string[],
): Entry[] {
  const start = typed.toLowerCase();
  const isOfKind = ({ name }: Entry) =>
    extensions.includes('*') || extensions.some((extension) => name.toLowerCase().endsWith(`.${extension}`));
  const rows = view.entries.filter(
    (entry) =>
      (showsHidden || start.startsWith('.') || !entry.name.startsWith('.')) &&
      (entry.isFolder || (view.pick !== 'folder' && isOfKind(entry))),
  );
  const matching = rows.filter((entry) => entry.name.toLowerCase().startsWith(start));
  // A new name need not begin like anything that is there.
  return matching.length > 0 || view.pick !== 'save' ? matching : rows;
}

/** Windows takes either separator. */
function nameIn(path: string, separator: string): string {
  const cut = Math.max(path.lastIndexOf('/'), path.lastIndexOf(separator));
  return path.slice(cut + 1);
}
