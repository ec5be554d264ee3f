import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { expect, test } from 'vitest';

/** A feature folder, or one of the folders beside `features`; the shell's page is a folder of its own. */
function roomOf(file: string): string | undefined {
  const [top, ...rest] = relative(import.meta.dirname, file).split(sep);
  if (rest.length === 0 || file.endsWith(join('bridge', 'table.ts'))) return undefined;
  if (top === 'features') return rest[0];
  return top === 'shell' && rest[0] === 'page' ? 'shell/page' : top;
}

/** Which folders each folder imports from, with one import as an example. */
function importsBetweenRooms(): Map<string, Map<string, string>> {
  const rooms = new Map<string, Map<string, string>>();
  for (const entry of readdirSync(import.meta.dirname, { recursive: true, encoding: 'utf8' })) {
    if (!/\.tsx?$/.test(entry) || /\.test\.tsx?$/.test(entry)) continue;
    const file = join(import.meta.dirname, entry);
    const room = roomOf(file);
    for (const [, path] of readFileSync(file, 'utf8').matchAll(/(?:from|import|import\()\s*'(\.[^']+)'/g)) {
      const other = roomOf(join(dirname(file), path!));
      if (!room || !other || room === other) continue;
      const imports = rooms.get(room) ?? new Map<string, string>();
      rooms.set(room, imports.set(other, `${entry} imports ${path}`));
    }
  }
  return rooms;
}

/** The imports that lead from a folder back to itself; empty when there are none. */
function findLoop(rooms: Map<string, Map<string, string>>): string[] {
  const done = new Set<string>();
  const visit = (room: string, way: { room: string; by: string }[]): string[] => {
    const start = way.findIndex((step) => step.room === room);
    if (start >= 0) return way.slice(start).map(({ by }) => by);
    if (done.has(room)) return [];
    for (const [other, by] of rooms.get(room) ?? []) {
      const loop = visit(other, [...way, { room, by }]);
      if (loop.length) return loop;
    }
    done.add(room);
    return [];
  };
  for (const room of rooms.keys()) {
    const loop = visit(room, []);
    if (loop.length) return loop;
  }
  return [];
}

test('no folder imports, by whatever way round, from one that imports from it', () => {
  const rooms = importsBetweenRooms();
  expect(rooms.size).toBeGreaterThan(20);
  expect(findLoop(rooms)).toEqual([]);
});
