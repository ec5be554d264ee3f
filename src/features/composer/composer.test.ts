/*
 * Pins the small rules the composer relies on, as tables of input and expected answer. They cover
 * which mode may change files, which images are accepted and how they are shrunk and named, how a
 * stored model is read, and what the index chip says. Nothing here needs a page or a network: the
 * functions get plain values, and an image is a few bytes made up on the spot. Where two functions
 * answer the same question, a test holds them to each other.
 */
import { describe, expect, it } from 'vitest';
import {
  canApplyAiFileMutations,
  type FileGate,
  getAiFileMutationBlockReason,
  getComposerModeMeta,
  nextComposerMode,
  readComposerMode,
} from '../prompt/modes.ts';
import {
  aiAttachedImageDataUrl,
  dataUrlToParts,
  isValidAiAttachedImagePayload,
  pngName,
  sizeToKeep,
} from './images.ts';
import { indexChip, type RagIndexStatus } from './index-chip.ts';
import { canonicalizeAiModelId, readModel } from './models.ts';

describe('composer modes', () => {
  // The stored word must match exactly: "Plan" with a capital falls back to agent, just as a
  // missing choice does.
  it.each([
    ['plan', 'plan'],
    ['Plan', 'agent'],
    [undefined, 'agent'],
  ])('read the stored choice %j as %s', (stored, mode) => expect(readComposerMode(stored)).toBe(mode));

  it('go round', () => {
    expect(nextComposerMode('ask')).toBe('agent');
    // A step of -1 undoes the step forward from ask to agent.
    expect(nextComposerMode('agent', -1)).toBe('ask');
    expect(getComposerModeMeta('ASK').label).toBe('Ask');
  });

  // The last row shows that a read-only run blocks changes even in agent mode, and with a message
  // of its own.
  it.each<[FileGate, string | null]>([
    [{ mode: 'agent' }, null],
    [{ mode: 'debug' }, null],
    [{ mode: 'ask' }, 'Ask mode — switch to Agent to apply file changes.'],
    [{ mode: 'plan' }, 'Plan mode — switch to Agent to apply file changes.'],
    [
      { mode: 'agent', readOnlyRun: true },
      'This Ask QAV run is read-only (successful run summary). Switch to Agent and send a new message to edit files.',
    ],
  ])('say whether files may be changed: %j', (gate, reason) => {
    // The yes or no must agree with the reason: a row with null expects that changes are allowed.
    expect(canApplyAiFileMutations(gate)).toBe(reason === null);
    if (reason) expect(getAiFileMutationBlockReason(gate)).toBe(reason);
  });
});

describe('attached images', () => {
  it.each([
    ['image/png', '\x89PNG\r\n\x1a\n', true],
    ['image/JPG', '\xff\xd8\xff\xe0', true],
    ['image/gif', 'GIF89a', true],
    ['image/webp', 'RIFF\n\0\0\0WEBPVP8 ', true],
    ['image/png', 'GIF89a', false],
    ['image/svg+xml', '<svg>', false],
  ])('are known by their first bytes: %s %j', (mime_type, head, valid) => {
    // Sixty bytes make 80 characters of base64, above the minimum of 64 and without "=" at the
    // end. With latin1 each character is one byte; UTF-8 would turn \x89 into two and spoil the
    // signature.
    const data_base64 = Buffer.from(head.padEnd(60, '\0'), 'latin1').toString('base64');
    const image = { mime_type, data_base64, name: 'a' };
    expect(isValidAiAttachedImagePayload(image)).toBe(valid);
    // The beginning is still right, but 63 characters are one too few.
    expect(isValidAiAttachedImagePayload({ ...image, data_base64: data_base64.slice(0, 63) })).toBe(false);
  });

  it('go into a data URL and come back', () => {
    const png = { mime_type: 'image/png', data_base64: 'iVBORw0KGgo=', name: 'a' };
    expect(dataUrlToParts(aiAttachedImageDataUrl(png), ' a ')).toEqual(png);
    expect(dataUrlToParts('data:image/JPG;base64,/9j/')).toMatchObject({ mime_type: 'image/jpeg' });
    // A URL without data does not match the pattern, which asks for at least one character.
    expect(dataUrlToParts('data:image/png;base64,')).toBeNull();
    expect(dataUrlToParts('data:text/html;base64,aaaa')).toBeNull();
  });

  // 3000 × 2000 is scaled by 1024 / 3000, so 2000 becomes 682.67 and is rounded to 683. For 10 ×
  // 40,000 the short side would round to 0, and is raised to 1.
  it.each([
    [3000, 2000, 1024, 683],
    [300, 200, 300, 200],
    [10, 40_000, 1, 1024],
  ])('shrink and never grow: %i × %i', (width, height, newWidth, newHeight) =>
    expect(sizeToKeep(width, height)).toEqual({ width: newWidth, height: newHeight }),
  );

  // A run of other characters becomes one "_", then the last extension goes. Of ".png" nothing is
  // left, so the name falls back to "image".
  it.each([
    ['my photo (1).jpeg', 'my_photo_1_.png'],
    ['a.b.gif', 'a.b.png'],
    ['.png', 'image.png'],
    ['', 'image.png'],
  ])('are named after their file: %j', (name, kept) => expect(pngName(name)).toBe(kept));
});

it.each([
  [' pro ', 'gemini-2.5-pro'],
  ['flash', 'gemini-3.7-flash'],
  ['groq:gone', 'auto'],
  [null, 'auto'],
])('a stored model %j is read as %s', (stored, id) => {
  expect(readModel(stored)).toBe(id);
  // What is read from storage must already be in its final form: reading it once more changes
  // nothing.
  expect(canonicalizeAiModelId(id)).toBe(id);
});

// Rows with several fields set pin which one wins: another folder's status hides its error, and a
// build under way hides the index that was built before.
it.each<[string, Partial<RagIndexStatus> | undefined, string, RegExp]>([
  ['', undefined, 'RAG waiting', /^Open a workspace/],
  ['/a', undefined, 'RAG waiting', /begins with your first prompt/],
  ['/a', { workspace: '/b', lastError: 'no' }, 'RAG indexing', /^Preparing/],
  ['/a', { workspace: '/a', lastError: 'offline' }, 'RAG error', /^offline\n/],
  ['/a', { workspace: '/a', needsSignIn: true }, 'RAG waiting', /^Sign in/],
  ['/a', { workspace: '/a', needsClick: true }, 'RAG off', /^Your own files/],
  ['/a', { workspace: '/a', building: true, builtAt: 1, chunkCount: 9 }, 'RAG indexing', /^Building/],
  [
    '/a',
    { workspace: '/a', builtAt: 1, chunkCount: 120, symbolCount: 45 },
    'RAG ready 120',
    /120 chunks, 45 symbols/,
  ],
])('the index chip of folder %j with status %j', (folder, status, text, tip) => {
  expect(indexChip(status, folder)).toMatchObject({ text, tip: expect.stringMatching(tip) });
});
