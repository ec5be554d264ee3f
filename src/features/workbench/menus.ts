/**
 * What the menus hold, in order, by command id. A row shows once a feature has added its command, so the
 * menus grow with the features.
 */
export interface CommandRow {
  /**
   * Not unique: several rows may share an id and differ in `argument`, as those for
   * `open-settings-panel` do, so it cannot serve as a key for rows.
   */
  readonly id: string;
  /** Stands in for the command's own label. */
  readonly label?: string;
  /** Shown in place of a chord. */
  readonly hint?: string;
  /** Passed to the command; its chord runs it without one. */
  readonly argument?: unknown;
}

/** Opens a further menu beside the row. `live`: its feature loads the rows when it opens. */
export interface SubmenuRow {
  /**
   * For `live` rows this must be the id of a command, or `visibleRows` leaves the row out. With a
   * fixed list it is not looked up: the rows inside decide.
   */
  readonly id: string;
  readonly label: string;
  readonly rows: readonly MenuRow[] | 'live';
}

/**
 * The kinds are told apart by the string itself and by whether a `rows` property exists, so a
 * command row must not carry one, not even undefined.
 */
export type MenuRow = CommandRow | SubmenuRow | 'separator';

export interface MenuTable {
  readonly id: string;
  readonly label: string;
  /** With Alt it opens the menu. */
  readonly key: string;
  readonly rows: readonly MenuRow[];
}

/**
 * These rows all run one command and differ in the panel they pass, so each needs a label of its
 * own.
 */
const settings = (label: string, panel: string): CommandRow => ({
  id: 'open-settings-panel',
  label,
  argument: { panel },
});

/**
 * The Themes row needs no command called `themes`; it shows as long as one row inside it does.
 * Both theme rows run `prefs-set-theme` and are told apart by their argument alone.
 */
const PREFERENCES_MENU_FLYOUT_ROWS: readonly MenuRow[] = [
  settings('Profiles', 'general'),
  { id: 'open-settings-panel', label: 'Quorvia Settings' },
  settings('VS Code Settings', 'appearance'),
  { id: 'import-vs-code-settings', label: 'Import from VS Code…' },
  settings('Extensions', 'languages'),
  { id: 'change-shortcuts' },
  { id: 'prefs-snippets', label: 'Keyboard & Snippets' },
  { id: 'prefs-open-tasks-sidebar', label: 'Tasks' },
  {
    id: 'themes',
    label: 'Themes',
    rows: [
      { id: 'prefs-set-theme', label: 'Dark', argument: { theme: 'vs-dark' } },
      { id: 'prefs-set-theme', label: 'Light', argument: { theme: 'vs' } },
      'separator',
      settings('Open Appearance settings…', 'appearance'),
    ],
  },
  'separator',
  settings('Online Services Settings', 'general'),
];

/**
 * Stands in both the View and the Terminal menu, so `COMMAND_ROWS` lists it twice, once under each
 * menu's name.
 */
const TOGGLE_TERMINAL: CommandRow = {
  id: 'toggle-terminal',
  label: 'Toggle Terminal Panel',
};

/**
 * Array order is the order of the menus and their rows. Separators can be placed by group without
 * regard to which commands exist, since `visibleRows` removes the needless ones. Each `key` has to
 * differ from the others, as it picks the menu together with Alt.
 */
export const MENUS: readonly MenuTable[] = [
  {
    id: 'file',
    label: 'File',
    key: 'f',
    rows: [
      { id: 'new-text-file', label: 'New Text File' },
      { id: 'new-window', label: 'New Window' },
      { id: 'new-empty-window', label: 'New Empty Window' },
      'separator',
      { id: 'open-file', label: 'Open File...' },
      { id: 'open-workspace', label: 'Open Folder...' },
      { id: 'open-workspace-from-file', label: 'Open Workspace from File...' },
      { id: 'open-recent-first', label: 'Open Recent', rows: 'live' },
      { id: 'clone-repository' },
      { id: 'save-workspace-as', label: 'Save Workspace As...' },
      { id: 'duplicate-workspace', label: 'Duplicate Workspace' },
      'separator',
      { id: 'save', label: 'Save' },
      { id: 'save-as', label: 'Save As...' },
      { id: 'save-all', label: 'Save All' },
      'separator',
      {
        id: 'share-menu',
        label: 'Share',
        rows: [
          { id: 'share', label: 'Open account in browser' },
          { id: 'copy-workspace-path', label: 'Copy Workspace Path' },
        ],
      },
      { id: 'toggle-auto-save' },
      { id: 'preferences-flyout', label: 'Preferences', rows: PREFERENCES_MENU_FLYOUT_ROWS },
      'separator',
      { id: 'revert-file', label: 'Revert File' },
      { id: 'close-editor', label: 'Close Editor' },
      { id: 'close-folder', label: 'Close Folder' },
      { id: 'close-window', label: 'Close Window' },
      'separator',
      { id: 'quit', label: 'Exit' },
    ],
  },
  {
    id: 'edit',
    label: 'Edit',
    key: 'e',
    rows: [
      { id: 'undo', hint: 'Ctrl+Z' },
      { id: 'redo', hint: 'Ctrl+Shift+Z' },
      'separator',
      { id: 'cut', hint: 'Ctrl+X' },
      { id: 'copy', hint: 'Ctrl+C' },
      { id: 'paste', hint: 'Ctrl+V' },
      { id: 'select-all', hint: 'Ctrl+A' },
      'separator',
      { id: 'editor-find', label: 'Find' },
      { id: 'editor-replace', label: 'Replace' },
      { id: 'focus-search', label: 'Find in Files' },
      'separator',
      { id: 'undo-ai-change' },
    ],
  },
  {
    id: 'view',
    label: 'View',
    key: 'v',
    rows: [
      { id: 'toggle-primary-sidebar', label: 'Toggle Primary Side Bar' },
      { id: 'next-editor' },
      { id: 'previous-editor' },
      { id: 'toggle-split', label: 'Toggle Split Editor' },
      { id: 'toggle-word-wrap' },
      { id: 'toggle-markdown-preview', label: 'Toggle Markdown Preview' },
      { id: 'toggle-live-preview', label: 'Toggle Live Preview' },
      { id: 'toggle-dadazere-zi', label: 'Toggle Dadazere-ZI' },
      { id: 'open-command-palette', label: 'Command Palette' },
      TOGGLE_TERMINAL,
      { id: 'toggle-screen-reader' },
    ],
  },
  {
    id: 'run',
    label: 'Run',
    key: 'r',
    rows: [
      { id: 'run-current-file', label: 'Run Current File' },
      { id: 'start-debugging' },
      { id: 'toggle-breakpoint' },
      { id: 'open-tasks-panel', label: 'Run Task...' },
      { id: 'refresh-git-status', label: 'Refresh Git Status' },
    ],
  },
  {
    id: 'terminal',
    label: 'Terminal',
    key: 't',
    rows: [
      TOGGLE_TERMINAL,
      { id: 'new-terminal', label: 'New Terminal' },
      { id: 'show-terminal', label: 'Show Terminal Panel' },
      { id: 'split-terminal' },
      { id: 'next-terminal' },
      { id: 'previous-terminal' },
      { id: 'open-iot-monitor', label: 'IoT Monitor' },
      { id: 'open-tasks-panel', label: 'Run Task...' },
    ],
  },
  {
    id: 'help',
    label: 'Help',
    key: 'h',
    rows: [
      { id: 'open-docs', label: 'Documentation' },
      { id: 'check-updates', label: 'Check for Updates' },
    ],
  },
  {
    id: 'demos',
    label: 'Demos',
    key: 'd',
    rows: [
      { id: 'demo-ecommerce', label: 'E-commerce Demo' },
      { id: 'demo-fullstack', label: 'Full-Stack Web App Demo (VevozuDarurar)' },
      { id: 'demo-smart-library', label: 'Smart Library Demo (IoT)' },
      { id: 'demo-smart-farming', label: 'Smart Farming Demo (IoT)' },
      { id: 'demo-robotics', label: 'Robotics Automation Demo' },
      { id: 'demo-dadazere-zi2-vla', label: 'Robotics ER 2 + VLA Handoff Demo' },
      { id: 'demo-satellite', label: 'Satellite Ground Station Demo' },
      { id: 'demo-launch', label: 'Orbital Launch Pad Demo' },
      'separator',
      { id: 'demo-iot', label: 'Factory IoT Demo', hint: 'Temporarily hidden' },
    ],
  },
];

/**
 * The separator has to be ruled out first: `in` throws a TypeError when its right side is a
 * string.
 */
const isCommandRow = (row: MenuRow): row is CommandRow => row !== 'separator' && !('rows' in row);
const isSubmenu = (row: MenuRow): row is SubmenuRow => row !== 'separator' && 'rows' in row;

/** Every row that runs a command, with the name of its menu: that of the further one where it stands in one. */
export const COMMAND_ROWS: readonly (CommandRow & { readonly menu: string })[] = MENUS.flatMap(function flat({
  label: menu,
  rows,
}: Pick<SubmenuRow, 'label' | 'rows'>): (CommandRow & { menu: string })[] {
  // Live rows are not known until their menu opens, so they add nothing to this list.
  if (rows === 'live') return [];
  // A menu's own commands come before those of its submenus, so the order differs from what is on
  // screen: in File, the Share rows follow `quit`. The function calls itself with each submenu,
  // whose label then becomes `menu`; the theme rows get "Themes", not "Preferences" or "File".
  return [
    ...rows.filter(isCommandRow).map((row) => ({ ...row, menu })),
    ...rows.filter(isSubmenu).flatMap(flat),
  ];
});

/** Leaves out the rows that `has` no command for, and the separators and menus that then hold nothing. */
export function visibleRows(rows: readonly MenuRow[], has: (id: string) => boolean): MenuRow[] {
  // The first pass settles commands and submenus and keeps every separator, because whether one is
  // needed depends on which neighbours are left.
  const shown = rows.filter((row) => {
    if (row === 'separator') return true;
    // A live submenu is judged by its own id, like a command, since its rows cannot be looked at
    // here.
    if (!isSubmenu(row) || row.rows === 'live') return has(row.id);
    // A fixed submenu stays if at least one row in it would. The row is passed on unchanged, with
    // its full `rows`, so whoever shows the submenu has to filter those in turn.
    return visibleRows(row.rows, has).length > 0;
  });
  // The second pass drops separators that lead, trail or stand before another one. With the
  // commands `a` and `d`, the test's table is down to "a - - - d" here; the first two separators
  // are each followed by another, so the third alone stays and gives "a - d".
  return shown.filter((row, index) => {
    if (row !== 'separator') return true;
    // Looks for a real row anywhere before, not just next to it: with `d` alone the list is "- - -
    // d", and the last separator would otherwise stay at the top.
    const isAfterRow = shown.slice(0, index).some((before) => before !== 'separator');
    // The length check drops a separator at the very end, as in "a - - -", where there is no next
    // row to compare with.
    return isAfterRow && index < shown.length - 1 && shown[index + 1] !== 'separator';
  });
}
