import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { chatBoostPeer } from '@/core/message-deps';
import { canonicalDid } from '@/lib/did';
import { messageKind } from '@/services/wire/message-kinds';
import { decodeMessage } from '@/services/wire/relay-codec';
import { isCallMessageType } from './call-signal';
import { type DecryptorDeps, warmPeerAccountIks } from './decryptor';
import { isSelfSyncContent } from './inbound/inbound-kinds';
import { receiveAlone, receiveTogether } from './inbound/live-batches';
import type { JournalMessages } from './inbound/receive-batch';
import { envelopeFromMessage, type RelayEnvelope } from './inbound/relay-envelope';
import { processParsed } from './inbound/session-pull';
import { noteReceiptArrival } from './receipt-diagnostics';
import { receiptTrace } from './receipt-trace';
import { isOwnEcho } from './wire-bundle';

interface PayloadOptions {
  priority?: 'high' | undefined;
  /**
   * Whether a chat message may be decrypted together with others that wait for the session lock.
   * The call of `onWakuPayloadAsync` for the first one then returns all of them, and the other
   * calls return none.
   */
  mayJoin?: boolean;
  /**
   * Called if messages wait for a missing one, so that it can be fetched from the store.
   * `onSelfSyncGap` is for messages that the user has sent from another device, `onGap` for all
   * others.
   */
  onSelfSyncGap?(): void;
  onGap?(waiting: RelayEnvelope): void;
}

/**
 * Processes a message from the relay or a push, or a reaction from the store. Returns the messages
 * whose turn it is, which may include earlier ones, or leave this one out. Fails if the bytes
 * aren't a relay message.
 */
export async function onWakuPayloadAsync(
  payload: Uint8Array,
  ownDid: Uint8Array,
  deps: DecryptorDeps | null,
  journal?: JournalMessages,
  options: PayloadOptions = {},
): Promise<RelayEnvelope[]> {
  const envelope = envelopeFromMessage(decodeMessage(payload));
  noteReceiptArrival(envelope, 'realtime');
  const ownDeviceId = deps ? hexToBytes(deps.selfDevKeys.deviceId) : undefined;
  if (!deps || !ownDeviceId || isOwnEcho(envelope, ownDid, ownDeviceId)) {
    return processParsed([envelope], ownDid, null, ownDeviceId);
  }

  const { sender, deviceId, seq, messageType } = envelope;
  const device = bytesToHex(deviceId).slice(0, 12) || 'unknown';
  const mark = receiptTrace('live', { seq, device });
  if (isCallMessageType(messageType)) chatBoostPeer(canonicalDid(bytesToHex(sender)));
  await warmPeerAccountIks(deps, [envelope]);
  // Only messages for chats are decrypted several at a time. Calls must not wait for texts, and
  // texts must not wait for requests for group keys, which may need a server.
  const mayJoin = options.mayJoin && messageKind(messageType).handler === 'chat';
  const receive = mayJoin ? receiveTogether : receiveAlone;
  const received = await receive(envelope, options.priority, {
    ...{ deps, ownDid, ownDeviceId, journal, mark },
  });
  if (received?.outcome === 'committed' && received.gapPending) {
    if (isSelfSyncContent(envelope, ownDid)) options.onSelfSyncGap?.();
    else options.onGap?.(envelope);
  }
  return received?.messages ?? [];
}

/**
 * Decrypts a payload at once, without the session lock and the journal. Only for sessions that no
 * other code uses.
 */
export const onWakuPayload = (
  payload: Uint8Array,
  ownDid: Uint8Array,
  decrypt: ((envelope: RelayEnvelope) => Uint8Array | null) | null,
): RelayEnvelope[] =>
  processParsed([envelopeFromMessage(decodeMessage(payload))], ownDid, decrypt, undefined);
