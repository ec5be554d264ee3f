/** Answers business questions with what the request itself says: the alerts that speak of the same things. */

export interface MisQuestion {
  readonly message?: string;
  /**
   * Each part may be left out; the defaults below then give all plants, no alerts and no datasets.
   */
  readonly context?: {
    readonly active_plant?: string;
    readonly mis_snapshot?: { readonly alerts?: readonly { readonly text: string }[] };
    readonly imported_datasets?: readonly { readonly name: string; readonly rowCount: number | null }[];
  };
}

export function answerFromFigures({ message = '', context = {} }: MisQuestion): string {
  const { active_plant = 'All plants', mis_snapshot = {}, imported_datasets = [] } = context;
  // Short words are skipped as they would fit nearly any alert: "Why is line-4 down?" leaves
  // `line-4` and `down`. A message without longer words gives null, hence the empty list.
  const words = message.toLowerCase().match(/[\p{L}\d-]{4,}/gu) ?? [];
  const alerts = mis_snapshot.alerts ?? [];
  // One shared word is enough, also inside a longer one: `pump` finds "pumps". If nothing fits,
  // all alerts are listed and the heading changes with them.
  const fitting = alerts.filter(({ text }) => words.some((word) => text.toLowerCase().includes(word)));
  const lines = (fitting.length ? fitting : alerts).map(({ text }) => `* ${text}`);
  return [
    `## ${fitting.length ? 'What the alerts say of it' : 'The open alerts'} (${active_plant})`,
    ...lines,
    ...(imported_datasets.length
      ? [
          '### Imported',
          ...imported_datasets.map(({ name, rowCount }) => `* \`${name}\`: **${rowCount}** rows`),
        ]
      : []),
    'This is the local platform: it only reads what the question brings along.',
  ].join('\n');
}
