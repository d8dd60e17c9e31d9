import { createMessageSearch } from '@/services/chat/tables/message-search';
import { closeAccountDb, dbWrite, deleteAccountDb, openAccountDb } from '@/state/db/account-db';
import { compare } from './measure.ts';

const FULL = `did:zq:${'f0'.repeat(16)}`;
const EMPTY = `did:zq:${'e0'.repeat(16)}`;

async function reopen(did: string): Promise<void> {
  await openAccountDb(did);
  await closeAccountDb();
}

// One message in a hundred mentions the airport, and the search has to find those.
const filling = await openAccountDb(FULL);
await filling.execAsync(`
  INSERT INTO conversation (id, kind, updated_at) VALUES ('c', 'direct', 0);
  WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 100000)
  INSERT INTO message (id, conv_id, body, search_text, ts, created_at)
    SELECT n, 'c', text, text, n, n FROM (
      SELECT n, 'message ' || n || iif(n % 100, ' from home', ' from the airport') AS text
      FROM numbers
    );`);
await closeAccountDb();

await compare('open the database of 100,000 messages, against an empty one', {
  rounds: 100,
  work: () => reopen(FULL),
  yardstick: () => reopen(EMPTY),
  atMost: 3,
});

const full = await openAccountDb(FULL);
const { searchMessages } = createMessageSearch({ dbWrite });
await compare('search them, against the bare statement', {
  rounds: 200,
  work: () => searchMessages(full, 'airport'),
  yardstick: () =>
    full.getAllAsync(
      'SELECT rowid FROM message_fts WHERE message_fts MATCH ? ORDER BY rank LIMIT 50',
      ['"airport"'],
    ),
  atMost: 1.5,
});

for (const did of [FULL, EMPTY]) await deleteAccountDb(did);
