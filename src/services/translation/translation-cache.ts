import { serverTimeNow } from '@/core/server-clock';
import type { ChatMessage } from '@/services/chat/chat-records';
import { dbWrite, getAccountDb } from '@/state/db/account-db';
import { encodeBody } from '@/state/db/body-codec';
import type { TranslateServiceKind } from './create-translate-preferences';
import type { LanguageCode } from './language-names';

export interface CachedTranslation {
  translation: string;
  /** The language of the original text. Empty if it is unknown. */
  srcLang: LanguageCode;
}

export type TranslationsOfMessage = NonNullable<ReturnType<typeof translationsOf>>;

/**
 * Returns the functions that read and store a message's translations, or null if no database is
 * open. The identity's database has one row for each message and language, and deletes them when the
 * message is edited or deleted.
 */
export function translationsOf({ id, text }: Pick<ChatMessage, 'id' | 'text'>) {
  const db = getAccountDb();
  if (!db) return null;
  const isStill = 'FROM message WHERE id = ? AND body = ?';
  const still = [id, encodeBody(text)];
  return {
    get: (kind: TranslateServiceKind, target: LanguageCode) =>
      dbWrite(() =>
        db.getFirstAsync<CachedTranslation>(
          `SELECT translation, COALESCE(src_lang, '') AS srcLang FROM message_translation
           WHERE message_id = ? AND tgt_lang = ? AND kind = ? AND EXISTS (SELECT 1 ${isStill})`,
          [id, target, kind, ...still],
        ),
      ),

    put: (
      kind: TranslateServiceKind,
      target: LanguageCode,
      { translation, srcLang }: CachedTranslation,
    ) =>
      dbWrite(() =>
        db.runAsync(
          `INSERT OR REPLACE INTO message_translation
             (message_id, tgt_lang, src_lang, translation, kind, created_at)
           SELECT ?, ?, ?, ?, ?, ? ${isStill}`,
          [id, target, srcLang, translation, kind, Math.round(serverTimeNow()), ...still],
        ),
      ),
  };
}
