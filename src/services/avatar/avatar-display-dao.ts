import { CodedError, hasCode } from '@/lib/errors';
import { dbWrite, getAccountDb } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';
import type { AvatarRef } from './avatar-ref';

/** The person or group that a picture belongs to. `id` has 32 lower-case hexadecimal digits. */
export interface AvatarTarget {
  kind: 'user' | 'group';
  id: string;
}

/** The picture last shown for somebody. For a built-in picture, `uri` is the same as `ref`. */
export interface AvatarDisplay extends AvatarTarget {
  ref: AvatarRef;
  uri: string;
}

const OBSOLETE = 'ERR_AVATAR_OBSOLETE';

// These functions do nothing if `db` is no longer open, because the user has switched to another
// identity.

export const loadAvatarDisplays = (db: AccountDb): Promise<AvatarDisplay[]> =>
  dbWrite(async () => {
    if (getAccountDb() !== db) return [];
    const rows = await db.getAllAsync<{
      entity_kind: AvatarTarget['kind'];
      entity_id: string;
      avatar_ref: AvatarRef;
      file_uri: string;
    }>('SELECT entity_kind, entity_id, avatar_ref, file_uri FROM avatar_display;');
    return rows.map((row) => ({
      kind: row.entity_kind,
      id: row.entity_id,
      ref: row.avatar_ref,
      uri: row.file_uri,
    }));
  });

/**
 * Saves which picture is shown for a person or group. Resolves to false if `isValid` has returned
 * false or `db` isn't open any more.
 */
export const saveAvatarDisplay = (
  db: AccountDb,
  { kind, id, ref, uri }: AvatarDisplay,
  isValid: () => boolean,
): Promise<boolean> =>
  dbWrite(async () => {
    const check = () => {
      if (getAccountDb() !== db || !isValid()) throw new CodedError(OBSOLETE);
    };
    try {
      check();
      await db.withTransactionAsync(async () => {
        check();
        await db.runAsync(
          `INSERT INTO avatar_display (entity_kind, entity_id, avatar_ref, file_uri)
           VALUES (?, ?, ?, ?) ON CONFLICT(entity_kind, entity_id)
           DO UPDATE SET avatar_ref=excluded.avatar_ref, file_uri=excluded.file_uri;`,
          [kind, id, ref, uri],
        );
        check();
      });
      return isValid();
    } catch (error) {
      if (hasCode(error, OBSOLETE)) return false;
      throw error;
    }
  });

/**
 * Whether the picture is still shown for somebody. Also true if the database is closed, because
 * callers delete unused pictures.
 */
export const avatarDisplayUsesRef = (db: AccountDb, ref: AvatarRef): Promise<boolean> =>
  dbWrite(async () => {
    if (getAccountDb() !== db) return true;
    const row = await db.getFirstAsync(
      'SELECT 1 FROM avatar_display WHERE avatar_ref = ? LIMIT 1;',
      [ref],
    );
    return row !== null;
  });
