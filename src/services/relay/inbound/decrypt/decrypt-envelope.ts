import { noteSkipped, timedSync } from '@/diagnostics/sync-timing';
import { CodedError } from '@/lib/errors';
import {
  LONG_SKIP,
  MAX_SKIP,
  openEnvelope,
  type RatchetSession,
  type SealedEnvelope,
  type X3dhInitMessage,
} from '@/services/crypto';
import { isHeadProven } from '@/services/relay/head-nonce';
import { initFromHello } from '@/services/relay/hello-params';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import type { OwnDeviceKeys } from '@/services/relay/own-device-keys';
import { respondSession } from '@/services/relay/session-crypto';
import { findWrapHello, wireBundleToSdk } from '@/services/relay/wire-bundle';
import { isBodyLost } from './known-bodies';

export interface SenderKeys {
  peerAccountIkPub: string;
  /** The identity key that the account has certified for the sending device, if it is known. */
  peerDeviceIkPub: string | undefined;
  /** Whether the sender's account has never listed the device that the message names. */
  isForeign: boolean;
  /** Whether the message comes from another device of this user. */
  isOwn: boolean;
  /** Whether the message is addressed to this user. */
  isForSelf: boolean;
}

interface DecryptContext extends SenderKeys {
  selfDevKeys: OwnDeviceKeys;
  session: RatchetSession | null;
  /**
   * Whether the message's own handshake may begin a new session if `session` can't decrypt the
   * message. True by default.
   */
  allowRebuild?: boolean;
}

type SealedMessage = Pick<RelayEnvelope, 'bundle' | 'helloParams'>;

/**
 * The code of the error if a handshake can't be checked, because no certified key of the sending
 * device is known.
 */
export const DEVICE_UNKNOWN = 'ERR_DEVICE_UNKNOWN';
/** The code of the error if a handshake wasn't made by the device that it names. */
export const DEVICE_FORGED = 'ERR_DEVICE_FORGED';

/**
 * Decrypts a message with the session, or with a new one that its handshake begins. This changes
 * the session object in place. If neither works, this fails and leaves the session as it was.
 */
export function decryptEnvelope(
  envelope: RelayEnvelope,
  context: DecryptContext,
): { plaintext: Uint8Array; session: RatchetSession } {
  const { selfDevKeys, session, peerAccountIkPub, allowRebuild = true } = context;
  const handshake = handshakeFor(envelope, selfDevKeys.deviceId);
  const sealed = wireBundleToSdk(envelope.bundle, selfDevKeys.deviceId);
  const maxSkip = maxSkipOf(envelope, sealed);

  if (session) {
    noteSkipped(session.skipped.size);
    // Keeps the session as it was, in case the message can't be decrypted. A shallow copy is
    // enough, because `openEnvelope` gives the session new values and doesn't change the old ones.
    const before = timedSync('appClone', () => ({ ...session }));
    try {
      return { plaintext: openEnvelope(sealed, session, peerAccountIkPub, maxSkip), session };
    } catch (error) {
      Object.assign(session, before);
      if (!handshake || !allowRebuild) throw error;
    }
  }
  if (!handshake) {
    throw new Error('decrypt: 无会话且无本设备 init（非首包或 init 未送达本设备），无法建立会话');
  }
  checkSender(envelope, handshake, context);
  return answer(handshake, sealed, context, maxSkip);
}

/**
 * The handshake with which the sender began the session. It is attached to every message until the
 * sender gets an answer.
 */
export function handshakeFor(
  { bundle, helloParams }: SealedMessage,
  deviceHex: string,
): X3dhInitMessage | undefined {
  // Whether `helloParams`, the handshake for the whole message, counts. If there are also
  // handshakes for single devices, it may be meant for another device.
  const isShared = !bundle.wraps.some(({ hello }) => hello);
  const hello = findWrapHello(bundle, deviceHex) ?? (isShared ? helloParams : undefined);
  return hello && initFromHello(hello);
}

/**
 * How many missing messages may be skipped to decrypt this one. There may be many, but only if the
 * message has a single key for this device to try, and wasn't tried before. Otherwise forged or
 * repeated messages could keep this device busy.
 */
function maxSkipOf(envelope: RelayEnvelope, { wraps }: SealedEnvelope): number {
  const isNew = !envelope.mayBeRepeat && !isBodyLost(envelope);
  return isNew && wraps.length === 1 ? LONG_SKIP : MAX_SKIP;
}

/**
 * Checks that the message's author encrypted it for this device, because anybody who got a message
 * could encrypt it again for others in its author's name. If the sending device's certified key
 * isn't known, for example because the device was removed, the nonce must prove that the message
 * was encrypted for this user. Without that key, messages are always refused if they come from the
 * user's own devices, or from a device that the sender's account has never listed.
 */
function checkSender(
  envelope: RelayEnvelope,
  { ikPub }: X3dhInitMessage,
  { peerDeviceIkPub, isForeign, isOwn, isForSelf }: SenderKeys,
): void {
  if (peerDeviceIkPub === ikPub) return;
  if (peerDeviceIkPub) throw new CodedError(DEVICE_FORGED, 'decrypt: 握手身份钥不属于该设备');
  const isProven = isForSelf && isHeadProven(envelope, envelope.bundle.bodyNonce);
  if (isOwn || isForeign || !isProven) {
    throw new CodedError(DEVICE_UNKNOWN, 'decrypt: 对端设备证书未知,暂不应答');
  }
}

function answer(
  handshake: X3dhInitMessage,
  sealed: SealedEnvelope,
  { selfDevKeys, peerAccountIkPub }: DecryptContext,
  maxSkip: number,
) {
  let failure: unknown;
  for (const spk of [selfDevKeys.spk, ...selfDevKeys.spareSpks]) {
    try {
      const { session } = respondSession({ ...selfDevKeys, spk }, handshake);
      return { plaintext: openEnvelope(sealed, session, peerAccountIkPub, maxSkip), session };
    } catch (error) {
      failure ??= error;
    }
  }
  throw failure;
}
