/** What a folder brings along starts once the person has seen it named: how host and page ask for that. */
import { request } from '../../bridge/channel.ts';

/** Something that would start, or that others would follow. */
export interface Program {
  /** What for, in plain words. */
  readonly purpose: string;
  /** A command, a file, or a setting with its whole value. */
  readonly what: string;
}

/** What the person reads before they agree. */
export interface Question {
  readonly id: string;
  readonly folder: string;
  readonly programs: readonly Program[];
}

/** On a refusal: the person has to allow these first. */
export interface MayAsk {
  readonly asks?: Question;
}

export const consentChannels = {
  /** The person has read the question with this id, and says yes for good. */
  allowPrograms: request<Pick<Question, 'id'>>('ide:allow-programs', 'or empty'),
};
