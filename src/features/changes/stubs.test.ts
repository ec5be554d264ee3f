import { expect, test } from 'vitest';
import {
  actionLooksLikeCannedStarterWebsite,
  buildMinimalStubCreateActions,
  isKeepableExtraScaffoldFile,
  isPlaceholderWebStubContent,
} from './stubs.ts';

const nothing = () => false;
const create = (path: string, content: string) => ({ type: 'create_file', path, content });

test('a page loads the styles and the script that come with it', () => {
  const paths = ['public/index.html', 'assets/css/my site.css', 'data.sql'];
  const [page, , data] = buildMinimalStubCreateActions(paths, 'a page', nothing);
  expect(page?.content).toContain('href="my%20site.css"');
  expect(page?.content).toContain('src="app.js"');
  expect(data?.content).toBe('// data.sql\n');
});

test.each([
  ['a greenhouse monitor', 'Greenhouse IoT Monitor'],
  ['an e-commerce site', 'Sample Store'],
  ['a snake game', 'Sample Game'],
  ['a page', 'Project page'],
])('the stub for %s is titled %s and recognised again', (prompt, title) => {
  const [page] = buildMinimalStubCreateActions(['index.html'], prompt, nothing);
  expect(page?.content).toContain(`<h1>${title}</h1>`);
  expect(isPlaceholderWebStubContent(page?.content ?? '')).toBe(true);
});

test("a model's page that only shares a heading is no placeholder", () => {
  expect(isPlaceholderWebStubContent('<h1>Sample Store</h1><p>Buy tea</p>')).toBe(false);
  expect(isPlaceholderWebStubContent(' \n')).toBe(true);
});

test.each([
  ['index.html', '<title> Starter Website </title>', true],
  ['script.js', 'find("starterForm")', true],
  ['app.js', 'find("starterForm")', false],
  ['app.js', 'find("starterForm"); say(`Saved: ${' + 'name}`)', true],
  ['style.css', 'linear-gradient( 180deg , #e0f2fe', true],
  ['main.css', 'linear-gradient(180deg, #e0f2fe); font: Georgia', true],
  ['main.css', 'linear-gradient(180deg, #e0f2fe); font: Georgia; /* Your name */', false],
])('%s with %s is the canned site: %s', (path, content, canned) => {
  expect(actionLooksLikeCannedStarterWebsite(create(path, content))).toBe(canned);
});

test('a JSON file is worth keeping when it can be read', () => {
  expect(isKeepableExtraScaffoldFile(create('a.json', '{"a":1}'))).toBe(true);
  expect(isKeepableExtraScaffoldFile(create('a.json', '{a:1}'))).toBe(false);
});
