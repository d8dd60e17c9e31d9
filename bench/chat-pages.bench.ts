import { openDatabase, removeDatabase } from '@/platform/database';
import { loadChats, loadOlderMessages } from '@/services/chat/chat-dao';
import { searchableText } from '@/services/chat/codecs/searchable-text';
import { runMigrations } from '@/state/db/run-migrations';
import { compare } from './measure.ts';

/** Opens a database that has one conversation with this many messages. */
async function openWith(count: number) {
  const db = await openDatabase(`bench-${count}.db`, '5a'.repeat(32));
  await runMigrations(db, { searchableText });
  await db.execAsync(`
    INSERT INTO conversation (id, kind, updated_at) VALUES ('c', 'direct', 0);
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count})
    INSERT INTO message (id, conv_id, body, search_text, ts, created_at, order_l, order_dev, order_seq)
      SELECT 'a1:' || n, 'c', 'message ' || n, 'message ' || n, n, n, n, 'a1', n FROM numbers;`);
  await loadChats(db);
  return db;
}

const few = await openWith(2000);
const many = await openWith(200_000);

await compare('the newest page of 200,000 messages, against that of 2,000', {
  rounds: 200,
  work: () => loadChats(many),
  yardstick: () => loadChats(few),
  atMost: 1.5,
});

const before = { l: 1000, c: 0, dev: 'a1', seq: 1000 };
await compare('a page from long ago', {
  rounds: 200,
  work: () => loadOlderMessages(many, 'c', before),
  yardstick: () => loadOlderMessages(few, 'c', before),
  atMost: 1.5,
});

for (const [db, count] of [[few, 2000] as const, [many, 200_000] as const]) {
  await db.closeAsync();
  await removeDatabase(`bench-${count}.db`);
}
