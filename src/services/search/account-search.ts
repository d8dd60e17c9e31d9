import { searchMessages } from '@/services/chat/chat-dao';
import type { MessageSearchHit } from '@/services/chat/chat-records';
import { getAccountDb } from '@/state/db/account-db';

/** Searches the signed-in identity's messages. Null if its database isn't open. */
export function searchAccountMessages(
  keyword: string,
  limit: number,
  conversationId?: string,
  isWanted?: () => boolean,
): Promise<MessageSearchHit[]> | null {
  const db = getAccountDb();
  return db && searchMessages(db, keyword, limit, conversationId, isWanted);
}
