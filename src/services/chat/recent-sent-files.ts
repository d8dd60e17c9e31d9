import type { SentFile } from '@/services/chat/chat-records';
import { getAccountDb } from '@/state/db/account-db';
import { recentSentFiles } from './chat-dao';

/** Null while the identity's database isn't open. */
export function queryRecentSentFiles(): Promise<SentFile[]> | null {
  const db = getAccountDb();
  return db && recentSentFiles(db);
}
