import { receivedUsername } from '@/lib/contacts/username-status';
import type { Did } from '@/lib/did';
import { receivedName } from '@/lib/received-name';
import { receivedDid } from '@/lib/received-values';
import { receivedAvatar } from '@/services/avatar/avatar-ref';
import { dbWrite } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';
import type { PeerCard } from './contact-types';

interface PeerCardRow {
  did: string;
  nickname: string | null;
  username: string | null;
  avatar_ref: string | null;
}

// Saved names and pictures of people, for use without a connection.

export const listPeerCards = (db: AccountDb): Promise<[Did, PeerCard][]> =>
  dbWrite(async () => {
    const rows = await db.getAllAsync<PeerCardRow>('SELECT * FROM peer_card');
    return rows.flatMap(({ nickname, username, avatar_ref, ...row }): [Did, PeerCard][] => {
      const did = receivedDid(row.did);
      const card = {
        nickname: receivedName(nickname),
        username: receivedUsername(username),
        avatarRef: receivedAvatar(avatar_ref),
      };
      return did ? [[did, card]] : [];
    });
  });

export const savePeerCard = (db: AccountDb, did: Did, card: PeerCard): Promise<void> =>
  dbWrite(async () => {
    const { nickname = null, username = null, avatarRef = null } = card;
    await db.runAsync(
      'INSERT OR REPLACE INTO peer_card (did, nickname, username, avatar_ref) VALUES (?, ?, ?, ?)',
      [did, nickname, username, avatarRef],
    );
  });
