import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { did16 } from '@/services/e2ee/device-signer';
import { postSignedRead, postStore } from '@/services/store/signed-request';
import { resolveStoreForDid } from '@/services/store/store-route';
import { didFrom, wireDid } from '@/services/store/wire-did';
import { proofOf, sessionOf, timedProofOf } from './request-parts';

// This file sends the requests for the list of people whom an identity has blocked. If `owner` is
// given, a request fails if somebody else has signed in, instead of changing that person's list.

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

/** Returns one page. An empty cursor requests the first page, and is returned with the last one. */
export async function listBlocks(
  cursor = '',
  limit = 100,
  owner?: Did,
): Promise<{ entries: { blockedDid: Did; createdAt: number }[]; nextCursor: string }> {
  const session = await sessionOf(owner);
  const { entries, nextCursor } = await postSignedRead<{
    entries: { blockedDid?: string; createdAt?: string }[];
    nextCursor: string;
  }>('block.list', await resolveStoreForDid(session.did), '/v1/blocks/list', () => ({
    ownerDid: wireDid(session.did),
    ...(cursor && { cursor }),
    limit,
    ...timedProofOf(session, 'quenda:blocks-list:v1', did16(session.did)),
  }));
  return {
    entries: (entries ?? []).flatMap((entry) => {
      const blockedDid = didFrom(entry.blockedDid);
      return blockedDid ? { blockedDid, createdAt: Number(entry.createdAt ?? 0) } : [];
    }),
    nextCursor: nextCursor ?? '',
  };
}
