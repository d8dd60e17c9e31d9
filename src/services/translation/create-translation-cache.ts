import { serverTimeNow } from '@/core/server-clock';
import type { ChatMessage } from '@/services/chat/chat-records';
import { encodeBody } from '@/state/db/body-codec';
import type { AccountDb } from '@/state/db/create-account-db';
import type { TranslateServiceKind } from './create-translate-preferences';
import type { LanguageCode } from './language-names';

export interface CachedTranslation {
  translation: string;
  /** The language of the original text. Empty if it is unknown. */
  srcLang: LanguageCode;
}

interface TranslationCachePorts {
  /** Null if no database is open. */
  getAccountDb(): AccountDb | null;
  dbWrite<T>(task: () => Promise<T>): Promise<T>;
}

/**
 * Stores translations in the identity's database, one row for each message and language. The
 * database deletes a translation when its message is edited or deleted.
 */
export const createTranslationCache = ({ getAccountDb, dbWrite }: TranslationCachePorts) =>
  /**
   * Returns the functions that read and store a message's translations. Null if no database is
   * open.
   */
  function translationsOf({ id, text }: Pick<ChatMessage, 'id' | 'text'>) {
    const db = getAccountDb();
    const isStill = 'FROM message WHERE id = ? AND body = ?';
    const still = [id, encodeBody(text)];
    return (
      db && {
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
      }
    );
  };

export type TranslationsOfMessage = NonNullable<
  ReturnType<ReturnType<typeof createTranslationCache>>
>;
