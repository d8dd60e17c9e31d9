const numbersUpTo = (count: number) =>
  `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count})`;

/**
 * SQL for benchmarks, which fills the database with conversations with unknown people. The messages
 * of different people are mixed, as if they had arrived over time.
 */
export const manyChats = (people: number, messages: number): string => `
  BEGIN;
  ${numbersUpTo(people)}
  INSERT INTO conversation (id, kind, peer_did, title_cache, last_ts, updated_at)
    SELECT 'c' || n, 'direct', 'did:zq:' || printf('%032x', n), 'Ben ' || n, n, n FROM numbers;
  ${numbersUpTo(messages)}
  INSERT INTO message (id, conv_id, body, search_text, ts, created_at, order_l, order_dev, order_seq)
    SELECT 'd1:' || n, 'c' || (1 + n % ${people}), 'Shall we meet at the station?',
      'Shall we meet at the station?', n, n, n, 'd1', n FROM numbers;
  COMMIT;
  PRAGMA wal_checkpoint(TRUNCATE);`;
