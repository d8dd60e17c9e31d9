/**
 * Runs every `*.bench.ts` of this folder, or those whose names hold one of the given words:
 * `npm run bench -- relay`. Such a file is a plain script that calls `compare`.
 */
import '../scripts/node-variants.ts';
import { readdir } from 'node:fs/promises';
import { figures, isTooSlow } from './measure.ts';

// Otherwise a signal would end only this process, and not what it has started.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit(1));

const words = process.argv.slice(2);
const benches = (await readdir(import.meta.dirname))
  .filter((file) => file.endsWith('.bench.ts'))
  .filter((file) => words.length === 0 || words.some((word) => file.includes(word)));

for (const file of benches) {
  console.log(`\n${file.replace('.bench.ts', '')}`);
  await import(`./${file}`);
}

if (figures.some(isTooSlow)) process.exitCode = 1;
