/**
 * Runs every `*.bench.ts` of this folder, or those whose names hold one of the given words:
 * `npm run bench -- relay`. Such a file is a plain script that calls `compare`. With `--trial`, each is
 * run in brief, and only to see that it still runs.
 */
import '../scripts/node-variants.ts';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdir } from 'node:fs/promises';
import { text } from 'node:stream/consumers';
import { inParallel } from '../src/lib/in-parallel.ts';
import { figures, isTooSlow, isTrial } from './measure.ts';

/** Most of them wait for phones and browsers to start. */
const TRIALS_AT_ONCE = 4;

// Otherwise a signal would end only this process, and not what it has started.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit(1));

const words = process.argv.slice(2).filter((word) => !word.startsWith('--'));
const benches = (await readdir(import.meta.dirname))
  .filter((file) => file.endsWith('.bench.ts'))
  .filter((file) => words.length === 0 || words.some((word) => file.includes(word)));

if (isTrial && benches.length > 1) await inParallel(TRIALS_AT_ONCE, benches, tryOut);
else for (const file of benches) await run(file);

if (figures.some(isTooSlow)) process.exitCode = 1;

async function run(file: string): Promise<void> {
  console.log(`\n${file.replace('.bench.ts', '')}`);
  await import(`./${file}`);
}

/** In a process of its own, so that the others go on when it fails. */
async function tryOut(file: string): Promise<void> {
  const start = performance.now();
  const [script = ''] = process.argv.slice(1);
  const child = spawn(process.execPath, [...process.execArgv, script, '--trial', file]);
  process.once('exit', () => child.kill());
  const [[code], output, errors] = await Promise.all([
    once(child, 'close'),
    text(child.stdout),
    text(child.stderr),
  ]);
  const seconds = Math.round((performance.now() - start) / 1000);
  console.log(`${code === 0 ? 'runs' : 'FAILS'} after ${seconds} s: ${file}`);
  if (code === 0) return;
  console.log(`${output}\n${errors}`);
  process.exitCode = 1;
}
