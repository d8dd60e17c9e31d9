import { receivedUsername } from '@/lib/contacts/username-status';
import type { Did } from '@/lib/did';
import { receivedName } from '@/lib/received-name';
import { receivedDid } from '@/lib/received-values';
import { receivedAvatar } from '@/services/avatar/avatar-ref';
import type { AccountDb } from '@/state/db/create-account-db';
import { upsertRow } from '@/state/db/upsert-row';
import type { Contact } from './contact-types';

interface ContactRow {
  peer_did: string;
  state: Contact['state'];
  remark: string | null;
  nickname: string | null;
  username: string | null;
  avatar_ref: string | null;
  prev_state: Contact['prevState'] | null;
  created_at: number;
  remark_at: number | null;
}

export type ContactDao = ReturnType<typeof createContactDao>;

interface ContactDaoPorts {
  dbWrite<T>(task: () => Promise<T>): Promise<T>;
  serverTimeNow(): number;
}

/**
 * Reads and writes the contacts in the identity's database. Reads wait in the same queue as writes,
 * so they see all earlier changes.
 */
export function createContactDao({ dbWrite, serverTimeNow }: ContactDaoPorts) {
  return {
    /** The contacts that were added last come first. */
    listContacts: (db: AccountDb): Promise<Contact[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<ContactRow>(
          'SELECT * FROM contact ORDER BY created_at DESC',
        );
        return rows.flatMap((row) => contactOf(row) ?? []);
      }),

    getContactByDid: (db: AccountDb, did: Did): Promise<Contact | null> =>
      dbWrite(async () => {
        const row = await db.getFirstAsync<ContactRow>('SELECT * FROM contact WHERE peer_did = ?', [
          did,
        ]);
        return row && contactOf(row);
      }),

    /** An existing contact keeps its `addedAt`. */
    upsertContact: (db: AccountDb, contact: Contact): Promise<void> =>
      dbWrite(async () => {
        const row = {
          peer_did: contact.did,
          state: contact.state,
          remark: contact.remark ?? null,
          nickname: contact.nickname ?? null,
          username: contact.username ?? null,
          avatar_ref: contact.avatarRef ?? null,
          prev_state: contact.prevState ?? null,
          remark_at: contact.remarkAt ?? 0,
          created_at: contact.addedAt,
          updated_at: serverTimeNow(),
          dirty: 0,
        };
        await upsertRow(db, 'contact', row, { key: 'peer_did', kept: ['created_at', 'dirty'] });
      }),

    deleteContact: (db: AccountDb, did: Did): Promise<void> =>
      dbWrite(async () => {
        await db.runAsync('DELETE FROM contact WHERE peer_did = ?', [did]);
      }),
  };
}

function contactOf(row: ContactRow): Contact | null {
  const did = receivedDid(row.peer_did);
  if (!did) return null;
  return {
    did,
    state: row.state,
    prevState: row.prev_state ?? undefined,
    remark: row.remark ?? undefined,
    remarkAt: row.remark_at ?? 0,
    nickname: receivedName(row.nickname),
    username: receivedUsername(row.username),
    avatarRef: receivedAvatar(row.avatar_ref),
    addedAt: row.created_at,
  };
}
