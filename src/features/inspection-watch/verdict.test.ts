/*
 * Checks how a model's words become a safety status, and which results are worth an alert.
 * `verdicts.txt` supplies plain sentences with the status expected of each. The parsing test
 * covers JSON among words, JSON in a fence, braces that hold none, and blank text; the table then
 * gives `alertOf` pairs of an earlier and a newer result.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { RoboticsErAnalysis } from '../inspection/analysis.ts';
import { alertOf, inferSafetyFromText, parseLiveWatchText } from './verdict.ts';

test('reads safety out of what models say in plain words', () => {
  const lines = readFileSync(join(import.meta.dirname, 'verdicts.txt'), 'utf8').split('\n');
  const examples = lines.filter((line) => line.includes(' | '));
  const read = examples.map((line) => {
    const text = line.split(' | ')[1]!;
    return `${inferSafetyFromText(text).status} | ${text}`;
  });
  expect(read).toEqual(examples);
});

test('the JSON in a text holds over the words around it', () => {
  const about = { playbook: 'safety', plant_name: 'Bay 3' };
  const whole = { ...about, live_watch: true, readings: [], objects: [] };
  // The piece from the first `{` to the last `}` is parsed. Without a status the scene is `watch`,
  // the number 1 becomes the text `1`, and `objects`, being no list, becomes an empty one.
  const text = 'All safe: {"safety": {"hazards": [1]}, "readings": [{}], "objects": 2}';
  expect(parseLiveWatchText(text, about)).toEqual({
    ...whole,
    summary: text,
    safety: { status: 'watch', hazards: ['1'] },
    readings: [{}],
  });
  const { safety } = parseLiveWatchText('```json\n{"status": "compliant", "hazards": []}\n```', about)!;
  expect(safety).toEqual({ status: 'compliant', hazards: [] });
  expect(parseLiveWatchText('Blocked {path}. Two people wait.', about)).toEqual({
    ...whole,
    summary: 'Blocked {path}. Two people wait.',
    safety: { status: 'hazard', hazards: ['Blocked {path}'] },
  });
  expect(parseLiveWatchText(' \n', about)).toBeUndefined();
});

const result = (status: string, ...hazards: string[]): RoboticsErAnalysis => ({
  safety: { status, hazards },
});
const live = (status: string, ...hazards: string[]) => ({
  ...result(status, ...hazards),
  live_watch: true as const,
});

// Where the newer result is `live`, the status alone is compared, in lower case. Otherwise hazards
// count too, so going from `a` to `a`, `b` is news. A message names two hazards at most.
test.each<[RoboticsErAnalysis | null, RoboticsErAnalysis, string | undefined]>([
  [null, result('hazard', 'oil'), undefined],
  [result('compliant'), result('hazard', 'a', 'b', 'c'), 'hazard: Plant: safety → hazard — a; b'],
  [result('hazard', 'a'), result('hazard', 'a'), undefined],
  [result('hazard', 'a'), result('hazard', 'a', 'b'), 'hazard: Plant: safety → hazard — a; b'],
  [result('hazard', 'a'), result('compliant'), 'compliant: Plant: safety → compliant'],
  [result('compliant'), {}, 'watch: Plant: safety → watch'],
  [live('hazard', 'Oil on the floor'), live('hazard', 'There is oil'), undefined],
  [result('hazard', 'oil'), live('Hazard', 'There is oil'), undefined],
  [live('compliant'), live('hazard', 'Oil'), 'hazard: Plant: safety → hazard — Oil'],
])('an alert tells what has changed: %j, then %j', (earlier, next, expected) => {
  const alert = alertOf(earlier, next, '');
  expect(alert && `${alert.level}: ${alert.message}`).toBe(expected);
});
