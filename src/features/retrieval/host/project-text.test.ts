/*
 * Pins down the two texts made of a project, the list of names and the bundle of contents, with
 * exact headers, order and cuts. Files come from an object in memory, so no disk is touched.
 */
import { expect, test } from 'vitest';
import { buildComposerCodebaseBundleString, buildProjectIndexMapText } from './project-text.ts';

test('the index lists names as people count, up to 10,000 and 140,000 characters', () => {
  expect(buildProjectIndexMapText('shop', ['b10.js', 'B2.js', 'a/c.js'], ['out', 'dist'])).toBe(
    `# Quorvia — project file index (paths only)
# Workspace: shop
# Listed files: 3
# Omitted: hidden names (leading .), non-text extensions, and dirs: dist, out
#
a/c.js
B2.js
b10.js`,
  );
  // Meets both limits: 12,000 names are cut to 10,000, and at some 25 characters each these still
  // exceed 140,000.
  const names = Array.from({ length: 12_000 }, (_, at) => `a/long/way/to/file${at}.js`);
  const long = buildProjectIndexMapText('shop', names, []);
  expect(long).toContain('# Listed files: 10000\n');
  expect(long.slice(140_000)).toBe('\n# … (truncated)\n');
});

test('the bundle holds whole files until one does not fit', () => {
  const texts: Record<string, string | undefined> = { 'a.js': 'one', 'b.bin': undefined, 'c.js': 'two' };
  const bundle = (most: number) =>
    buildComposerCodebaseBundleString(Object.keys(texts), most, (path) => texts[path]);
  expect(bundle(1000)).toEqual({
    text: '# KUV Composer codebase bundle\n# Files: 2\n# Max chars: 1000\n#\n--- FILE: a.js ---\none\n\n--- FILE: c.js ---\ntwo\n',
    files: ['a.js', 'c.js'],
    truncated: false,
  });
  // Each file takes 23 characters with its header. The first needs 23 + 40 = 63 of 70, the second
  // 46 + 40 = 86.
  expect(bundle(70)).toMatchObject({
    text: expect.stringMatching(/one\n\n# … \(truncated: increase/),
    files: ['a.js'],
    truncated: true,
  });
  expect(bundle(-1)).toMatchObject({ files: [], truncated: true });
});
