const numbersUpTo = (count: number) =>
  `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count})`;

/**
 * For measuring: SQL for talks with people whom nobody knows, as if they had always been there. The
 * messages of different people lie between each other, as they arrive.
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
