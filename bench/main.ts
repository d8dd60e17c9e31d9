/**
 * Runs every `*.bench.ts` of this folder, or only those whose names contain one of the given words:
 * `npm run bench -- relay`. Each file is a plain script, and most call `compare`. With `--trial`,
 * each one runs only briefly, to check that it still works.
 */
import '../scripts/node-variants.ts';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdir } from 'node:fs/promises';
import { text } from 'node:stream/consumers';
import { inParallel } from '../src/lib/in-parallel.ts';
import { figures, isTooSlow, isTrial } from './measure.ts';

/** Most benchmarks wait for phones and browsers to start, so several can run at once. */
const TRIALS_AT_ONCE = 4;

// Without these handlers, a signal would end only this process, and not the phones and browsers
// that it has started.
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

/** Runs a benchmark in its own process, so that the others continue if it fails. */
async function tryOut(file: string): Promise<void> {
  const start = performance.now();
  const [script = ''] = process.argv.slice(1);
  const child = spawn(process.execPath, [...process.execArgv, script, '--trial', file]);
  const kill = () => child.kill();
  process.once('exit', kill);
  const [[code], output, errors] = await Promise.all([
    once(child, 'close'),
    text(child.stdout),
    text(child.stderr),
  ]);
  process.off('exit', kill);
  const seconds = Math.round((performance.now() - start) / 1000);
  console.log(`${code === 0 ? 'runs' : 'FAILS'} after ${seconds} s: ${file}`);
  if (code === 0) return;
  console.log(`${output}\n${errors}`);
  process.exitCode = 1;
}
