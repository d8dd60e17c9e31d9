import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

let dataFolder = process.env.MESSENGER_DATA;

/**
 * Creates a folder for what the app stores when it runs in Node, or for a test's files. It is
 * inside of the folder that the environment variable `MESSENGER_DATA` names. Without that it is a
 * temporary one, deleted when the process ends.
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
  // Test runners send these signals. They end the process without an "exit" event, so the folder
  // has to be deleted here.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.once(signal, () => {
      remove();
      if (process.listenerCount(signal) === 0) process.kill(process.pid, signal);
    });
  }
  return folder;
}
