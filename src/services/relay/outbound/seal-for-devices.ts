import { hexToBytes } from '@noble/hashes/utils.js';
import { chatKeyDiagnostic } from '@/core/message-deps';
import { bodyOf } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type {
  PreKeyBundle,
  RatchetSession,
  SealedEnvelope,
  X3dhInitMessage,
} from '@/services/crypto';
import type { DeviceSession } from '@/services/e2ee/device-record';
import {
  loadPendingInit,
  readSession,
  SessionStoreUnavailable,
  savePendingInit,
  saveSession,
} from '@/services/e2ee/ratchet-store';
import { targetAction } from '@/services/relay/inbound/protocol-policy';
import { devKeysFromSession } from '@/services/relay/own-device-keys';
import { initiateSession, sealBytes } from '@/services/relay/session-crypto';
import type { WrapTarget } from '@/services/relay/wire-bundle';
import { isReceiptType } from '@/services/wire/message-kinds';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { FanoutTarget } from './send-targets';
import type { MarkStage } from './send-trace';

interface OpenRequest {
  own: DeviceSession;
  /** The prekeys of devices without a session. */
  prekeys: ReadonlyMap<string, PreKeyBundle>;
  messageType: number | undefined;
  /** Whether a receipt may begin an encrypted session with a device. Other messages always may. */
  allowHandshake: boolean;
}

interface SealRequest {
  own: DeviceSession;
  plaintext: Uint8Array;
  /** The nonce for encrypting the message's content. If it is missing, a random one is used. */
  nonce?: Uint8Array;
  mark: MarkStage;
}

interface Opened {
  target: FanoutTarget;
  session: RatchetSession;
  init?: X3dhInitMessage;
}

/**
 * Loads the sessions with the given devices or begins new ones, and leaves out devices that can't
 * have one. Only the notice that the user has left a private group fails in that case, so that it
 * is sent again later. Returns undefined if none of the receiver's devices is left. Hold the
 * session lock from here until the message is encrypted.
 */
export async function openSessions(
  targets: readonly FanoutTarget[],
  request: OpenRequest,
): Promise<readonly Opened[] | undefined> {
  const opened: Opened[] = [];
  for (const target of targets) {
    const session = await openSession(target, request);
    if (session) opened.push({ target, ...session });
  }
  // The receiver's devices come first. The others are the user's own, which get a copy.
  const receiver = targets[0]?.ownerHex;
  return opened.some(({ target }) => target.ownerHex === receiver) ? opened : undefined;
}

/**
 * Encrypts a message for several devices. This changes their sessions, which are saved before the
 * promise resolves.
 */
export async function sealForDevices(
  opened: readonly Opened[],
  { own, plaintext, nonce, mark }: SealRequest,
): Promise<{ envelope: SealedEnvelope; wrapTargets: WrapTarget[] }> {
  const sessions = opened.map(({ session }) => session);
  const envelope = sealBytes(plaintext, sessions, own, nonce);
  mark('encrypted');
  await Promise.all(
    opened.map(({ target, session }) => saveSession(target.ownerHex, target.deviceHex, session)),
  );
  mark('sessions_saved');
  const wrapTargets = opened.map(({ target, init }) => ({
    deviceId: hexToBytes(target.deviceHex),
    ...(init && { init }),
  }));
  return { envelope, wrapTargets };
}

async function openSession(
  target: FanoutTarget,
  request: OpenRequest,
): Promise<Omit<Opened, 'target'> | undefined> {
  const { ownerHex, deviceHex } = target;
  const { state, session } = await readSession(ownerHex, deviceHex);
  const isReceipt = isReceiptType(request.messageType);
  const action = targetAction(state, isReceipt, request.allowHandshake);
  if (action === 'abort') throw new SessionStoreUnavailable('send');
  if (action === 'skip') return undefined;
  if (!session) return beginSession(target, request);

  // The handshake that began the session. It is sent with every message until the device answers,
  // because it may have missed the first one.
  const init = await loadPendingInit(ownerHex, deviceHex);
  if (!init) return { session };
  noteHandshake('pending-handshake', deviceHex, '', init);
  return { session, init };
}

async function beginSession(
  { ownerHex, deviceHex }: FanoutTarget,
  { own, prekeys, messageType }: OpenRequest,
): Promise<Omit<Opened, 'target'> | undefined> {
  const bundle = prekeys.get(deviceHex);
  if (!bundle) {
    const isNoticeToSelf = ownerHex === bodyOf(own.did) && messageType === MSG_TYPE.SYSTEM;
    if (isNoticeToSelf) throw new CodedError('ERR_ACCOUNT_SYNC_DEVICE_KEY');
    return undefined;
  }
  const begun = initiateSession(devKeysFromSession(own), bundle);
  noteHandshake('new-handshake', deviceHex, bundle.spkPub, begun.init);
  await savePendingInit(ownerHex, deviceHex, begun.init, begun.session);
  return begun;
}

const noteHandshake = (
  event: string,
  deviceId: string,
  spkPub: string,
  { opkPub }: X3dhInitMessage,
): void => chatKeyDiagnostic(event, { deviceId, spkPub, opks: opkPub ? [opkPub] : [] });
