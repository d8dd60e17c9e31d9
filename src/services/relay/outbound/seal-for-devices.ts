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
import { MSG_TYPE } from '@/services/wire/message-types';
import type { FanoutTarget } from './send-targets';
import { isReceiptType, type MarkStage } from './send-trace';

interface SealRequest {
  own: DeviceSession;
  plaintext: Uint8Array;
  targets: readonly FanoutTarget[];
  /** Of devices without a session. */
  prekeys: ReadonlyMap<string, PreKeyBundle>;
  messageType: number | undefined;
  /** Lets a receipt begin sessions. */
  allowHandshake: boolean;
  mark: MarkStage;
  nonce?: (() => Promise<Uint8Array>) | undefined;
}

interface Opened {
  target: FanoutTarget;
  session: RatchetSession;
  init?: X3dhInitMessage;
}

/**
 * Seals for every device that has a session or may get one; nothing when the receiver has none such.
 * Hold the session lock: the sessions move on, and are saved before this ends.
 */
export async function sealForDevices(
  request: SealRequest,
): Promise<{ envelope: SealedEnvelope; wrapTargets: WrapTarget[] } | undefined> {
  const { own, plaintext, targets, mark } = request;
  const opened: Opened[] = [];
  for (const target of targets) {
    const session = await openSession(target, request);
    if (session) opened.push({ target, ...session });
  }
  // The receiver's devices come first. The others are the own ones, which get a copy of what is sent.
  const receiver = targets[0]?.ownerHex;
  if (!opened.some(({ target }) => target.ownerHex === receiver)) return undefined;

  mark('sessions_ready', { targets: opened.length });
  const sessions = opened.map(({ session }) => session);
  const envelope = sealBytes(plaintext, sessions, own, await request.nonce?.());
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
  request: SealRequest,
): Promise<Omit<Opened, 'target'> | undefined> {
  const { ownerHex, deviceHex } = target;
  const { state, session } = await readSession(ownerHex, deviceHex);
  const isReceipt = isReceiptType(request.messageType);
  const action = targetAction(state, isReceipt, request.allowHandshake);
  if (action === 'abort') throw new SessionStoreUnavailable('send');
  if (action === 'skip') return undefined;
  if (!session) return beginSession(target, request);

  // The handshake goes along until the device answers: it may have missed the first message.
  const init = await loadPendingInit(ownerHex, deviceHex);
  if (!init) return { session };
  noteHandshake('pending-handshake', deviceHex, '', init);
  return { session, init };
}

async function beginSession(
  { ownerHex, deviceHex }: FanoutTarget,
  { own, prekeys, messageType }: SealRequest,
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
