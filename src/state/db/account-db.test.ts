import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { nodeFolder } from '@/platform/storage/node-folder';
import { accountDbDidHex, openAccountDb } from './account-db';

const DID = `did:zq:${'0f'.repeat(16)}`;

test('opens the migrated database of an identity, unreadable on the disk', async () => {
  const db = await openAccountDb(DID);
  expect(accountDbDidHex()).toBe('0f'.repeat(16));
  await db.runAsync(
    "INSERT INTO conversation (id, kind, title_cache, updated_at) VALUES ('c', 'direct', ?, 0)",
    ['a secret title'],
  );

  const folder = nodeFolder('databases');
  const files = readdirSync(folder);
  expect(files).toContain(`quenda-${'0f'.repeat(16)}.db`);
  const content = files.map((name) => readFileSync(join(folder, name), 'latin1')).join('');
  expect(content.length).toBeGreaterThan(4096);
  expect(content).not.toContain('SQLite format 3');
  expect(content).not.toContain('a secret title');
});
