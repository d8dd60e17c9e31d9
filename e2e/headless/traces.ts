import { flushLog, installAppLog } from '@/diagnostics/app-log';
import type { Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { fileSystem } from '@/platform/storage/file-system';
import { keyValue } from '@/platform/storage/key-value.node';
import { createNodeTexts } from '@/platform/storage/node-texts';
import { currentIdentity } from '@/state/accounts';
import { withOtherAccountDb } from '@/state/db/account-db';

/** Makes this phone write the app's log from now on. */
export const keepLog = installAppLog;

/**
 * What this phone stores: files by their address, settings and secrets by their name, and the
 * tables of the signed-in identity's database. Files and binary database values are returned as
 * text, with one character for each byte.
 */
export async function kept(): Promise<Record<string, string>> {
  await flushLog();
  const { cacheFolder, documentFolder } = fileSystem;
  const files = [cacheFolder, documentFolder]
    .flatMap(filesIn)
    .map((uri) => [uri, Buffer.from(fileSystem.read(uri)).toString('latin1')]);
  const texts = [
    ...(await textsIn('setting', keyValue)),
    ...(await textsIn('secret', createNodeTexts('secure-store'))),
  ];
  return Object.fromEntries([...files, ...texts, ...(await rowsOf(currentIdentity() ?? NOBODY))]);
}

const textsIn = async (kind: string, { keys, getItem }: typeof keyValue) =>
  Promise.all((await keys()).map(async (name) => [`${kind} ${name}`, (await getItem(name)) ?? '']));

async function rowsOf(did: Did): Promise<string[][]> {
  const rows = await withOtherAccountDb(did, async (db) => {
    const tables = await db.getAllAsync<{ name: string }>(
      "SELECT name FROM sqlite_schema WHERE type = 'table'",
    );
    return Promise.all(
      tables.map(async ({ name }) => [
        `table ${name}`,
        (await db.getAllAsync<object>(`SELECT * FROM "${name}"`))
          .flatMap(Object.values)
          .map(asText)
          .join('\n'),
      ]),
    );
  });
  return rows ?? [];
}

function filesIn(folder: string): string[] {
  return fileSystem.list(folder).flatMap((name) => {
    const uri = folder + encodeURIComponent(name);
    return fileSystem.info(uri)?.isDirectory ? filesIn(`${uri}/`) : [uri];
  });
}

const asText = (value: unknown): string =>
  value instanceof Uint8Array ? Buffer.from(value).toString('latin1') : String(value);
