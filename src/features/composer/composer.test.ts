import { describe, expect, it } from 'vitest';
import { aiAttachedImageDataUrl, dataUrlToParts, isValidAiAttachedImagePayload } from './images.ts';
import {
  canApplyAiFileMutations,
  type FileGate,
  getAiFileMutationBlockReason,
  getComposerModeMeta,
  nextComposerMode,
  readComposerMode,
} from './modes.ts';

describe('composer modes', () => {
  it.each([
    ['plan', 'plan'],
    ['Plan', 'agent'],
    [undefined, 'agent'],
  ])('read the stored choice %j as %s', (stored, mode) => expect(readComposerMode(stored)).toBe(mode));

  it('go round', () => {
    expect(nextComposerMode('ask')).toBe('agent');
    expect(nextComposerMode('agent', -1)).toBe('ask');
    expect(getComposerModeMeta('ASK').label).toBe('Ask');
  });

  it.each<[FileGate, string | null]>([
    [{ mode: 'agent' }, null],
    [{ mode: 'debug' }, null],
    [{ mode: 'ask' }, 'Ask mode — switch to Agent to apply file changes.'],
    [{ mode: 'plan' }, 'Plan mode — switch to Agent to apply file changes.'],
    [{ mode: 'plan', guidedDemo: true, readOnlyRun: true }, null],
    [
      { mode: 'agent', readOnlyRun: true },
      'This Ask QAV run is read-only (successful run summary). Switch to Agent and send a new message to edit files.',
    ],
  ])('say whether files may be changed: %j', (gate, reason) => {
    expect(canApplyAiFileMutations(gate)).toBe(reason === null);
    if (reason) expect(getAiFileMutationBlockReason(gate)).toBe(reason);
  });
});

describe('attached images', () => {
  const image = (type: string, head: string) => ({
    mime_type: type,
    data_base64: Buffer.from(head.padEnd(60, '\0'), 'latin1').toString('base64'),
    name: 'a',
  });

  it.each([
    ['image/png', '\x89PNG\r\n\x1a\n', true],
    ['image/JPG', '\xff\xd8\xff\xe0', true],
    ['image/gif', 'GIF89a', true],
    ['image/webp', 'RIFF\n\0\0\0WEBPVP8 ', true],
    ['image/png', 'GIF89a', false],
    ['image/svg+xml', '<svg>', false],
  ])('are known by their first bytes: %s %j', (type, head, valid) =>
    expect(isValidAiAttachedImagePayload(image(type, head))).toBe(valid),
  );

  it('are refused when their data is short or no base64', () => {
    const png = image('image/png', '\x89PNG');
    expect(isValidAiAttachedImagePayload({ ...png, data_base64: png.data_base64.slice(0, 63) })).toBe(false);
    expect(isValidAiAttachedImagePayload({ ...png, data_base64: `*${png.data_base64}` })).toBe(false);
  });

  it('go into a data URL and come back', () => {
    const png = image('image/png', '\x89PNG');
    expect(dataUrlToParts(` ${aiAttachedImageDataUrl(png).replace('data', 'DATA')} `, ' a ')).toEqual(png);
    expect(dataUrlToParts('data:image/png;base64,')).toBeNull();
    expect(dataUrlToParts('data:text/html;base64,aaaa')).toBeNull();
  });
});
