import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import type { GroupIdentity } from '@/services/crypto';
import { b64ToHex, bytesToB64, hexToB64 } from '@/services/store/bytes';
import { postStore, requireSession } from '@/services/store/signed-request';
import { resolveStoreForDid } from '@/services/store/store-route';
import { wireDid } from '@/services/store/wire-did';
import { groupCanon } from './group-canon';
import type { PrivacyIndexEntry } from './group-types';
import { proofNow } from './group-wire';
import { readIndexPages } from './my-group-requests';

interface WireEntry {
  groupId?: string;
  signPub?: string;
  boxPub?: string;
  joinedAt?: string;
  myGkEnc?: string;
  rev?: string;
}

/**
 * Saves a private group in the identity's list. `myGkEnc` contains the member's encrypted keys.
 * Without it, the identity's other devices can't read the group.
 */
export async function upsertMyPrivacyGroupRef({
  groupId,
  gk: { sign, box },
  myGkEnc,
}: {
  groupId: string;
  gk: GroupIdentity;
  myGkEnc?: Uint8Array | undefined;
}): Promise<{ ok: true }> {
  const session = await requireSession();
  const { did } = session;
  await postStore('myGroup.upsertPrivacy', await resolveStoreForDid(did), '/v1/my-groups/upsert', {
    privacy: {
      ownerDid: wireDid(did),
      groupId: hexToB64(groupId),
      signPub: bytesToB64(sign.publicKey),
      boxPub: bytesToB64(box.publicKey),
      joinedAt: `${serverTimeNow()}`,
      ...(myGkEnc?.length && { myGkEnc: bytesToB64(myGkEnc) }),
    },
    ...proofNow(session, (time) => groupCanon.myUpsert(did, groupId, time)),
  });
  return { ok: true };
}

export async function listMyPrivacyGroups(did: Did): Promise<PrivacyIndexEntry[]> {
  const pages = await readIndexPages(did);
  return pages.flatMap(({ privacy = [] }) => privacy.map(entryFrom));
}

const entryFrom = (entry: WireEntry): PrivacyIndexEntry => ({
  groupId: b64ToHex(entry.groupId ?? ''),
  signPub: b64ToHex(entry.signPub ?? ''),
  boxPub: b64ToHex(entry.boxPub ?? ''),
  joinedAt: Number(entry.joinedAt ?? 0),
  myGkEnc: entry.myGkEnc ? b64ToHex(entry.myGkEnc) : undefined,
  rev: entry.rev || '0',
});
