/**
 * Some of what runs or is on show takes up new files by itself, as soon as they are there: a page its scripts, a runner of tests each
 * new test, a server whatever it begins anew with, and what makes websites runs code at the head of any text. Who has such a thing says
 * so here: no line and no name tells which programs do.
 */
import { onQuestion } from '../../../bridge/page/bridge.ts';
import { TAKEN_UP } from '../channels.ts';

type Taker = (path: string) => boolean;

const takers: Taker[] = [];
export const addTaker = (takes: Taker): void => void takers.push(takes);

onQuestion(TAKEN_UP, (paths) => paths.map((path) => takers.some((takes) => takes(path))));
