import { hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { primitives } from '@/platform/primitives';
import { did16 } from '@/services/e2ee/device-signer';
import type { ServiceError } from '@/services/http/service-error';
import { b64ToHex, hexToB64 } from './bytes';
import {
  concat,
  postSignedRead,
  postStore,
  requireSession,
  sign,
  u64BE,
  utf8,
  wireGrant,
  wireProof,
} from './signed-request';
import { resolveStoreForDid } from './store-route';
import { wireDid } from './wire-did';

export const BATCH_PRESENCE_LIMIT = 500;

/**
 * How long ago a person was last online. The index in this list is part of signed data, so the
 * order must never change.
 */
const COARSE_SEEN = [
  'unspecified',
  'online',
  'recent',
  'yesterday',
  'weekday',
  'n_days_ago',
  'earlier',
] as const;

export type CoarseSeen = (typeof COARSE_SEEN)[number];

/**
 * What the store tells this identity about a person. If `visible` is false, nothing may be shown.
 */
export interface PresenceView {
  coarseSeen: CoarseSeen;
  visible: boolean;
}

interface WireView {
  subjectDid?: string;
  coarseSeen?: string;
  visible?: boolean;
}

export class BatchPresenceUnavailable extends CodedError {
  override name = 'BatchPresenceUnavailable';

  constructor() {
    super('ERR_BATCH_PRESENCE_UNAVAILABLE', 'store 未提供 /v1/presence/batch-get(端点尚未部署)');
  }
}

/** Tells this identity's store when the identity was last online. */
export async function putPresence(
  coarseSeen: CoarseSeen = 'online',
  lastSeen = serverTimeNow(),
): Promise<{ updatedAt: number }> {
  const session = await requireSession();
  const subject = did16(session.did);
  const code = Uint8Array.of(COARSE_SEEN.indexOf(coarseSeen));
  const reply = await postStore<{ updatedAt: string }>(
    'presence.put',
    await resolveStoreForDid(session.did),
    '/v1/presence/put',
    {
      presence: {
        subjectDid: wireDid(session.did),
        lastSeenTs: `${lastSeen}`,
        coarseSeen: wireName(coarseSeen),
      },
      grant: wireGrant(session),
      sigSigner: sign(session, concat(utf8('quenda:presence-put:v1'), subject, code)),
    },
  );
  return { updatedAt: Number(reply.updatedAt ?? 0) };
}

export async function getPresence(did: Did): Promise<PresenceView> {
  const session = await requireSession();
  const subject = did16(did);
  const store = await resolveStoreForDid(did);
  const view = await postSignedRead<WireView>('presence.get', store, '/v1/presence/get', () => {
    const now = serverTimeNow();
    return {
      subjectDid: wireDid(did),
      ...wireProof(session, now, utf8('quenda:presence-get:v1'), subject, u64BE(now)),
    };
  });
  return viewOf(view);
}

/**
 * Fetches the presence of several people from the store that serves them. The keys of the result
 * are the hex digits of their DIDs.
 */
export async function batchGetPresence(
  baseUrl: string,
  dids: readonly Did[],
): Promise<Map<DidHex, PresenceView>> {
  const bodies = [...new Set(dids.filter(Boolean).map(bodyOf))];
  if (bodies.length === 0) return new Map();
  if (bodies.length > BATCH_PRESENCE_LIMIT) throw new CodedError('ERR_BATCH_TOO_LARGE');

  const session = await requireSession();
  const digest = primitives.sha256(concat(...[...bodies].sort().map(hexToBytes)));
  const { views = [] } = await postSignedRead<{ views: WireView[] }>(
    'presence.batchGet',
    baseUrl,
    '/v1/presence/batch-get',
    () => {
      const now = serverTimeNow();
      return {
        subjectDids: bodies.map(hexToB64),
        ...wireProof(session, now, utf8('quenda:presence-batch-get:v1'), digest, u64BE(now)),
      };
    },
  ).catch((error: ServiceError) => {
    throw error.status === 404 ? new BatchPresenceUnavailable() : error;
  });
  return new Map(views.flatMap((view, place) => answerFor(bodies[place], view, place)));
}

function answerFor(
  body: DidHex | undefined,
  view: WireView,
  place: number,
): [DidHex, PresenceView][] {
  const subject = b64ToHex(view.subjectDid ?? '');
  if (body && subject === body) return [[body, viewOf(view)]];
  const found = `期望 ${body?.slice(0, 8)} 得 ${subject.slice(0, 8)}`;
  console.warn(`[presence] 批量响应第 ${place} 项与请求不同序,已丢弃(${found})`);
  return [];
}

const viewOf = ({ coarseSeen, visible }: WireView): PresenceView => ({
  coarseSeen: COARSE_SEEN.find((each) => wireName(each) === coarseSeen) ?? 'unspecified',
  visible: visible === true,
});

const wireName = (coarseSeen: CoarseSeen): string => `COARSE_SEEN_${coarseSeen.toUpperCase()}`;
