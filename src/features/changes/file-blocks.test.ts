/*
 * Pins down which fenced blocks of a reply become new files and which stay mere examples. Replies
 * are built as Markdown strings, run through the extraction and cut down to pairs of path and
 * content. The first table holds replies that must give exactly the pairs beside them, the second
 * holds replies that must give an empty list, so a pattern loosened for the one has the other to
 * hold it back.
 */
import { expect, it } from 'vitest';
import { extractAiCreateFileActionsFromResponse } from './file-blocks.ts';

const found = (reply: string) =>
  extractAiCreateFileActionsFromResponse(reply).map(({ path, content }) => [path, content]);

/**
 * The body has to bring its own last break: without it the closing backticks would not begin a
 * line, and a block over several lines would count as cut off.
 */
const block = (body: string, info = '') => `\`\`\`${info}\n${body}\`\`\`\n`;

// Contents are compared to the last break and blank. In the point of a list the fence stands three
// blanks deep, so three go from each line: `     y()` becomes `  y()`, which keeps its depth below
// `if x:`.
it.each<[string, string, [string, string][]]>([
  ['a heading', `### \`src/app.py\`\n\n${block('x = 1\n', 'py')}`, [['src/app.py', 'x = 1\n']]],
  ['a label', `File: src/b.py\r\n${block('x\n')}`, [['src/b.py', 'x\n']]],
  ['a label in a list', `- path = d/e.py\n${block('x\n')}`, [['d/e.py', 'x\n']]],
  ['its bare name', `Here it is.\n\n**src/f.py**:\n\n${block('x\n', 'py')}`, [['src/f.py', 'x\n']]],
  ['a name without an ending', `**backend/Dockerfile**\n${block('x\n')}`, [['backend/Dockerfile', 'x\n']]],
  [
    'a point of a list, where its lines are indented, too',
    '1. `src/g.py`\n   ```py\n   if x:\n     y()\n\n   z()\n   ```\n',
    [['src/g.py', 'if x:\n  y()\n\nz()\n']],
  ],
  ['an ending that nobody knows', `### a.gohtml\n${block('<p>\n', 'html')}`, [['a.gohtml', '<p>\n']]],
  ['one in code', `### a.inc\n${block("include 'b.inc';\n", 'php')}`, [['a.inc', "include 'b.inc';\n"]]],
  [
    'what it is for',
    `### Dockerfile.dev\n${block('RUN npm run dev\n', 'dockerfile')}`,
    [['Dockerfile.dev', 'RUN npm run dev\n']],
  ],
  ['what runs it, too', `### bin/start\n${block('#!/bin/sh\n', 'sh')}`, [['bin/start', '#!/bin/sh\n']]],
  ['the fence', `Take this:\n${block('x\n', 'lib/c.txt')}`, [['lib/c.txt', 'x\n']]],
  [
    'a heading, with blocks of its own',
    `### a.md\n${block(`# b\n${block('c\n', 'sh')}d\n`, 'md')}`,
    [['a.md', '# b\n```sh\nc\n```\nd\n']],
  ],
  ['the fence, behind its language', block('x\n', 'js:src/c.js'), [['src/c.js', 'x\n']]],
])('finds a file named by %s', (_name, reply, files) => expect(found(reply)).toEqual(files));

// Each reply comes close to one that names a file. `12:15:src/c.js` keeps its colons, because only
// a language that begins with a letter is cut off, and a path may hold none.
it.each([
  ['a language alone', block('x\n', 'py')],
  ['the project tree', `## Project tree src/\n${block('src/\n')}`],
  ['changes shown with their signs', `### util.js\n${block('+x\n', 'diff')}`],
  ['lines that it quotes', block('x\n', '12:15:src/c.js')],
  ['a step', `### 1. Change main.py\n${block('x\n')}`],
  ['a heading over a list', '## notes.txt\n\n- Buy milk.\n'],
  ['a tag before which it belongs', `\`</body>\`\n\n${block('<p>x</p>\n', 'html')}`],
  ['the systems that it is for', `**macOS/Linux:**\n${block('x\n', 'sh')}`],
  ['the program that it is for', `### Node.js\n${block('x\n', 'js')}`],
  ['an address that it answers', `### /api/users\n${block('[]\n', 'json')}`],
  ['two words for one thing', `### async/await\n${block('await x;\n', 'js')}`],
  ['what it is an example of', `### Array.map\n${block('[1].map(String)\n', 'js')}`],
  ['an empty block', `## a.py\n${block(' \n')}`],
  ['a comment in a block', `${block('# config.py\n', 'py')}Then restart it.\n${block('npm start\n', 'sh')}`],
  ['a name after a block', `${block('x\n', 'py')}b.py\nis next.\n${block('y\n', 'py')}`],
  ['a block that was cut off', '## a.py\n```py\nx = 1\n# b.py\ny = 2'],
])('takes no file from %s', (_name, reply) => expect(found(reply)).toEqual([]));
