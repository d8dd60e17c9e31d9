import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

let dataFolder = process.env.MESSENGER_DATA;

/**
 * A folder of the Node variants, made when it is missing. They keep everything in the folder that
 * the environment names in `MESSENGER_DATA`, else in one that goes with the process.
 */
export function nodeFolder(name: string): string {
  dataFolder ||= makeTemporaryFolder();
  const folder = join(dataFolder, name);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

function makeTemporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'messenger-'));
  const remove = () => rmSync(folder, { recursive: true, force: true });
  process.once('exit', remove);
  // A signal that nobody handles ends the process without the event above, as in test runners.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.once(signal, () => {
      remove();
      if (process.listenerCount(signal) === 0) process.kill(process.pid, signal);
    });
  }
  return folder;
}
