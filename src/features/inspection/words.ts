/** Words that several parts of an inspection share. */
import { wordsOf } from '../../json.ts';

/** What to look for in a picture, by the word that stands for it in requests and records. */
export const PLAYBOOKS = {
  gauges: {
    label: 'Read gauges',
    /** What an inspection of this kind is called. */
    title: 'Gauge reading',
    /** What a model that watches a camera is told. */
    focus: 'Focus on gauge readings and out-of-band values.',
  },
  inventory: {
    label: 'Inventory / boxes',
    title: 'Inventory / boxes',
    focus: 'Focus on inventory counts, missing items, and box placement.',
  },
  safety: {
    label: 'Safety check',
    title: 'Safety check',
    focus: 'Focus on PPE, blocked paths, spills, and human proximity hazards.',
  },
  custom: {
    label: 'Custom prompt',
    title: 'Custom inspection',
    focus: 'Follow the operator playbook context.',
  },
} as const;

export type Playbook = keyof typeof PLAYBOOKS;

/** A plant's name as far as requests and projects carry it. */
export const cutPlantName = (name: unknown): string => [...wordsOf(name)].slice(0, 80).join('').trim();

/** The plant's name as projects and their files show it: no language has trouble with what it holds. */
export const sanitizePlantName = (name: unknown): string =>
  cutPlantName(
    wordsOf(name)
      .toWellFormed()
      .replace(/[\s\p{Cc}\uFFFE\uFFFF]+/gu, ' '),
  ) || 'Plant operations';
