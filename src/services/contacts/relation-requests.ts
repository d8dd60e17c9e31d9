import { hexToBytes } from '@noble/hashes/utils.js';
import { bodyOf, canonicalDid, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { createListReader } from '@/lib/list-reader';
import { receivedInteger } from '@/lib/received-values';
import { primitives } from '@/platform/primitives';
import { latestTime } from '@/services/chat/display-time';
import { did16 } from '@/services/e2ee/device-signer';
import { b64ToHex, hexToB64 } from '@/services/store/bytes';
import { concat, postSignedRead, postStore } from '@/services/store/signed-request';
import { resolveStoreForDid } from '@/services/store/store-route';
import { wireDid } from '@/services/store/wire-did';
import type { ContactState, RelationEdge } from './contact-types';
import { checkOwner, proofOf, relationSession, timedProofOf } from './request-parts';

// This file sends the requests for contacts, and also exports those for profiles. The list of
// blocked people has its own requests in `block-requests.ts`.

export * from './profile-requests';

export const BATCH_REMOVE_LIMIT = 500;

const readContacts = createListReader(() => new CodedError('ERR_INCOMPLETE_CONTACT_LIST'));

const BLOCKED = 'RELATION_STATE_BLOCKED';

interface WireEdge {
  peerDid?: string;
  state?: string;
  remarkEnc?: string;
  updatedAt?: string;
}

/**
 * Saves a contact in the store. If `remarkEnc` is missing, the store deletes the remark that it
 * has.
 */
export async function putRelationEdge({
  ownerDid,
  peerDid,
  state,
  remarkEnc,
}: Omit<RelationEdge, 'updatedAt'>): Promise<{ ok: true; updatedAt?: number }> {
  const session = await relationSession();
  checkOwner(session, ownerDid);
  const isBlocked = state === 'blocked';
  const { updatedAt } = await postStore<{ updatedAt: string }>(
    'upsertRelation',
    await resolveStoreForDid(session.did),
    '/v1/relations/upsert',
    {
      edge: {
        ownerDid: wireDid(ownerDid),
        peerDid: wireDid(peerDid),
        state: isBlocked ? BLOCKED : 'RELATION_STATE_SINGLE',
        ...(remarkEnc && { remarkEnc }),
      },
      ...proofOf(
        session,
        'quenda:relation-upsert:v1',
        did16(ownerDid),
        did16(peerDid),
        Uint8Array.of(isBlocked ? 2 : 1),
      ),
    },
  );
  return { ok: true, updatedAt: updatedAt ? Number(updatedAt) : undefined };
}

export async function setBlock(peer: Did, blocked: boolean) {
  const { did } = await relationSession();
  const state: ContactState = blocked ? 'blocked' : 'single';
  return putRelationEdge({ ownerDid: did, peerDid: peer, state });
}

/**
 * Loads all contacts. Rejects if a page is missing, because contacts missing in the list would be
 * deleted.
 */
export async function listRelations(
  owner: Did,
): Promise<{ edges: RelationEdge[]; cursor: number }> {
  const session = await relationSession();
  const store = await resolveStoreForDid(owner);
  const wireEdges = await readContacts(owner, async (cursor) => {
    const page = await postSignedRead<{ edges: WireEdge[]; nextCursor: string }>(
      'listRelations',
      store,
      '/v1/relations/list',
      () => ({
        ownerDid: wireDid(owner),
        ...(cursor && { cursor }),
        ...timedProofOf(session, 'quenda:relations-list:v1', did16(owner)),
      }),
    );
    return { entries: page.edges ?? [], nextCursor: page.nextCursor };
  });
  return { edges: wireEdges.map((edge) => edgeFrom(owner, edge)), cursor: 0 };
}

const edgeFrom = (
  ownerDid: Did,
  { peerDid, state, remarkEnc, updatedAt }: WireEdge,
): RelationEdge => ({
  ownerDid,
  peerDid: canonicalDid(b64ToHex(peerDid ?? '')),
  state: state === BLOCKED ? 'blocked' : 'single',
  remarkEnc: remarkEnc || undefined,
  // A time in the future would make every later remark look outdated.
  updatedAt: Math.min(receivedInteger(updatedAt) ?? 0, latestTime()),
});

export async function deleteRelationEdge(peer: Did, owner?: Did): Promise<{ ok: true }> {
  const session = await relationSession();
  checkOwner(session, owner);
  await postStore('removeRelation', await resolveStoreForDid(session.did), '/v1/relations/remove', {
    ownerDid: wireDid(session.did),
    peerDid: wireDid(peer),
    ...timedProofOf(session, 'quenda:relation-remove:v1', did16(session.did), did16(peer)),
  });
  return { ok: true };
}

export async function batchRemoveRelationEdges(
  peers: readonly Did[],
): Promise<{ removed: number; requested: number }> {
  const bodies = [...new Set(peers.filter(Boolean).map(bodyOf))];
  if (bodies.length === 0) return { removed: 0, requested: 0 };
  if (bodies.length > BATCH_REMOVE_LIMIT) throw new CodedError('ERR_BATCH_TOO_LARGE');

  const session = await relationSession();
  const digest = primitives.sha256(concat(...[...bodies].sort().map(hexToBytes)));
  const { removedCount, requestedCount } = await postStore<{
    removedCount: number;
    requestedCount: number;
  }>('batchRemoveRelations', await resolveStoreForDid(session.did), '/v1/relations/batch-remove', {
    ownerDid: wireDid(session.did),
    targets: bodies.map(hexToB64),
    ...timedProofOf(session, 'quenda:relations-batch-remove:v1', did16(session.did), digest),
  });
  return { removed: Number(removedCount ?? 0), requested: Number(requestedCount ?? bodies.length) };
}

/** Always empty: contacts that were removed are simply missing in the store's list. */
export const listRelationTombstones = async (
  _since?: number,
): Promise<{ dids: Did[]; cursor: number }> => ({ dids: [], cursor: 0 });
