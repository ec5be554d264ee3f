/** For unit tests: the system loads a thread's modules by itself, and knows no TypeScript. */
import { existsSync, readFileSync } from 'node:fs';
import { register } from 'node:module';
import { fileURLToPath } from 'node:url';
import { isMainThread } from 'node:worker_threads';

if (!isMainThread && !import.meta.url.endsWith('?hooks')) register(`${import.meta.url}?hooks`);

/** A thread begins with the file that the build would have made. */
export function resolve(specifier, context, next) {
  const isEntry = context.parentURL === undefined && /^file:.*\.js$/.test(specifier);
  const isMissing = isEntry && !existsSync(fileURLToPath(specifier));
  return next(isMissing ? specifier.replace(/js$/, 'ts') : specifier, context);
}

export async function load(url, context, next) {
  if (!url.endsWith('.ts')) return next(url, context);
  const { transformSync } = await import('rolldown/utils');
  const path = fileURLToPath(url);
  const { code } = transformSync(path, readFileSync(path, 'utf8'));
  return { format: 'module', source: code, shortCircuit: true };
}
