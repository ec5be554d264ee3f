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

/** Of the usual one the folder says more. */
export const labelForProfile = (id: string, place: string): string =>
  (id === 'bash' && place) || (PROFILES.find((profile) => profile.id === id)?.label ?? id);
