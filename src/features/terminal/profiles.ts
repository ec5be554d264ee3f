/** The kinds of terminal that a person can choose from. A profile picks a shell and nothing else. */

export interface Profile {
  readonly id: string;
  /** In the list of terminals. */
  readonly label: string;
  /** In menus. */
  readonly name: string;
}

export const PROFILES: readonly Profile[] = [
  { id: 'bash', label: 'bash', name: 'bash' },
  { id: 'js-debug', label: 'JavaScript Debug…', name: 'JavaScript Debug Terminal' },
];

export const labelForProfile = (id: string): string =>
  PROFILES.find((profile) => profile.id === (id || 'bash'))?.label ?? id;
