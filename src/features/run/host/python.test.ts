import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeHome } from '../../../../test/home.ts';
import { pythonTarget } from './python.ts';

test.skipIf(process.platform === 'win32')(
  'Python is asked again for its own modules where it said nothing',
  async () => {
    const home = makeHome({
      'bin/python3': '#!/bin/sh\n[ -e "$0.asked" ] && echo json sys\n: > "$0.asked"\n',
      'w/json.py': '',
      'w/tools/plain.py': 'import json',
    });
    chmodSync(join(home.folder, 'bin/python3'), 0o755);
    process.env.PATH = `${join(home.folder, 'bin')}:${process.env.PATH}`;
    const file = join(home.folder, 'w/tools/plain.py');
    // Nothing is known yet, so `json.py` passes for the project's own; the second call learns that
    // Python has `json`.
    await pythonTarget(file, join(home.folder, 'w'), 'python3');
    expect(await pythonTarget(file, join(home.folder, 'w'), 'python3')).toEqual([file]);
  },
);
