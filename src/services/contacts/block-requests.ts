import { serverTimeNow } from '@/core/server-time';
import type { Did } from '@/lib/did';
import { did16 } from '@/services/e2ee/device-signer';
import { postSignedRead, postStore } from '@/services/store/signed-request';
import { resolveStoreForDid } from '@/services/store/store-route';
import { didFrom, wireDid } from '@/services/store/wire-did';
import { proofOf, sessionOf, timedProofOf } from './request-parts';

// Whom an identity has blocked, as its store knows it. With an owner, a request fails instead of
// being made for somebody else who has signed in meanwhile.

export async function putBlock(blocked: Did, owner?: Did): Promise<{ createdAt: number }> {
  const session = await sessionOf(owner);
  const store = await resolveStoreForDid(session.did);
  const { createdAt } = await postStore<{ createdAt: string }>(
    'block.put',
    store,
    '/v1/blocks/put',
    {
      entry: { ownerDid: wireDid(session.did), blockedDid: wireDid(blocked) },
      ...proofOf(session, 'quenda:block-put:v1', did16(session.did), did16(blocked)),
    },
  );
  return { createdAt: createdAt ? Number(createdAt) : serverTimeNow() };
}

export async function removeBlock(blocked: Did, owner?: Did): Promise<{ ok: true }> {
  const session = await sessionOf(owner);
  await postStore('block.remove', await resolveStoreForDid(session.did), '/v1/blocks/remove', {
    ownerDid: wireDid(session.did),
    blockedDid: wireDid(blocked),
    ...proofOf(session, 'quenda:block-remove:v1', did16(session.did), did16(blocked)),
  });
  return { ok: true };
}

/** One page. An empty cursor begins, and ends. */
export async function listBlocks(
  cursor = '',
  limit = 100,
  owner?: Did,
): Promise<{ entries: { blockedDid: Did; createdAt: number }[]; nextCursor: string }> {
  const session = await sessionOf(owner);
  const { entries = [], nextCursor = '' } = await postSignedRead<{
    entries: { blockedDid?: string; createdAt?: string }[];
    nextCursor: string;
  }>('block.list', await resolveStoreForDid(session.did), '/v1/blocks/list', () => ({
    ownerDid: wireDid(session.did),
    ...(cursor && { cursor }),
    limit,
    ...timedProofOf(session, 'quenda:blocks-list:v1', did16(session.did)),
  }));
  return {
    entries: entries.map(({ blockedDid, createdAt }) => ({
      blockedDid: didFrom(blockedDid),
      createdAt: Number(createdAt ?? 0),
    })),
    nextCursor,
  };
}
