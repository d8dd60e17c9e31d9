import { chatDeviceSession } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import {
  concat,
  requireSession,
  sign,
  u64BE,
  utf8,
  wireGrant,
  wireProof,
} from '@/services/store/signed-request';

// Helpers for requests about contacts, blocks and profiles.

/**
 * Signs a request without a time, so that anybody who has a copy can send it again later. Use it
 * only if that does no harm.
 */
export const proofOf = (session: DeviceSession, tag: string, ...fields: Uint8Array[]) => ({
  grant: wireGrant(session),
  sigSigner: sign(session, concat(utf8(tag), ...fields)),
});

/** Signs a request together with the current time, so that it can't be repeated later. */
export function timedProofOf(session: DeviceSession, tag: string, ...fields: Uint8Array[]) {
  const now = serverTimeNow();
  return wireProof(session, now, utf8(tag), ...fields, u64BE(now));
}

export async function relationSession(): Promise<DeviceSession> {
  const session = await chatDeviceSession().loadDeviceSession();
  if (!session) throw new Error('store 关系:未登录(无设备会话)');
  return session;
}

/** Throws if another identity has signed in, because the request would then use its session. */
export function checkOwner(
  session: DeviceSession,
  owner: Did | undefined,
  code = 'ERR_STALE_SESSION',
  message?: string,
): void {
  if (owner !== undefined && bodyOf(owner) !== bodyOf(session.did)) {
    throw new CodedError(code, message);
  }
}

/**
 * This device's keys for the signed-in identity. Rejects if `owner` is given and is another one.
 */
export async function sessionOf(
  owner: Did | undefined,
  ...stale: [code?: string, message?: string]
): Promise<DeviceSession> {
  const session = await requireSession();
  checkOwner(session, owner, ...stale);
  return session;
}
