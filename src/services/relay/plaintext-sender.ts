import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError, hasCode, logFailure, messageOf } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import type { PreKeyBundle } from '@/services/crypto';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import { isReceiptType, messageKind } from '@/services/wire/message-kinds';
import { encodeBundle } from '@/services/wire/relay-codec';
import { type HlcStamp, sessionAddr } from './addresses';
import { isAnyCallMessageType } from './call-signal';
import { nonceOf } from './head-nonce';
import type { RunningAccount } from './lifecycle/running-account';
import { openSessions, sealForDevices } from './outbound/seal-for-devices';
import {
  DEVICE_REMOVED,
  type FanoutTarget,
  fetchMissingKeys,
  findTargets,
  noDevicesError,
} from './outbound/send-targets';
import { type CallTraces, type MarkStage, startSendTrace } from './outbound/send-trace';
import { encodeOutbound, type MessageRemarks } from './outbound-message';
import { noteMessagePublish, receiptDiagNow } from './receipt-diagnostics';
import type { RelayTransport } from './relay-transport';
import { sendLockPriority } from './send-lock-priority';
import { advanceSendHlc, nextSeq } from './seq-hlc';
import { withSessionLock } from './session-lock';
import { publishTopic } from './topics';
import { sdkBundleToWire } from './wire-bundle';

/** How long a message waits for the one before it to the same peer. */
const TURN_MS = 15_000;

/**
 * The sequence number and the clock, which together with the device give a message its place in the
 * conversation.
 */
export interface SentMessage {
  seq: number;
  hlc: HlcStamp;
}

export interface SendOptions extends MessageRemarks {
  /**
   * Whether a receipt may begin an encrypted session with a device. Usually only other messages do.
   */
  allowHandshake?: boolean | undefined;
  /** Whether the user's other devices get no copy of the message. */
  peerOnly?: boolean | undefined;
  /**
   * The sequence number of an earlier attempt to send this message. With it, the repeated message
   * keeps its id.
   */
  reuseSeq?: number | undefined;
  /**
   * The clock of an earlier attempt to send this message. With it, the repeated message keeps its
   * place in the conversation.
   */
  reuseHlc?: HlcStamp | undefined;
  /**
   * Chooses the message's time in the conversation. `next` returns a time after that of the last
   * message.
   */
  takeClock?: ((next: () => Promise<HlcStamp>) => Promise<HlcStamp>) | undefined;
  /**
   * Called with the message's number and clock before it is published. If this fails, the message
   * isn't sent.
   */
  beforePublish?: ((message: SentMessage) => Promise<void>) | undefined;
  /**
   * If this is set, the encrypted message is passed to it and not to the relay. The caller then
   * sends the message over another channel.
   */
  envelopeSink?: ((bundle: Uint8Array) => void) | undefined;
  /**
   * Encrypts the message only for this device of the peer, or for all of the peer's devices if
   * there is no session with this one. Ignored for messages that go over the relay.
   */
  deviceHex?: string | undefined;
}

export interface PlaintextSenderPorts {
  account: Pick<RunningAccount, 'session' | 'transport' | 'sameAccount'>;
  callTiming: CallTraces;
  /** Asks the store whether this device was revoked. */
  requestDeviceCheck(reason: 'send-failed'): Promise<void>;
}

/**
 * A message that is being sent. `own` and `transport` are those that were in use when `send` was
 * called.
 */
interface Outgoing {
  own: DeviceSession;
  transport: RelayTransport;
  peer: Did;
  plaintext: Uint8Array;
  options: SendOptions;
  mark: MarkStage;
}

export type PlaintextSender = ReturnType<typeof createPlaintextSender>;
export type SendPlaintext = PlaintextSender['send'];

/** Encrypts messages to another person, or to the user's other devices, and publishes them. */
export function createPlaintextSender(ports: PlaintextSenderPorts) {
  const { account } = ports;
  /** The last message to each peer that is still being sent. */
  const turns = new Map<Did, Promise<void>>();

  /**
   * Encrypts a message and publishes it after earlier ones to the same peer. Call signals don't
   * wait for these. Returns null if a receipt, or a message to the user's other devices, can't be
   * encrypted for any device. With `envelopeSink`, passes the encrypted message to that function
   * instead of publishing it, and returns null. The function isn't called if the message can't be
   * encrypted for any device. If the message fails after it got its number, the error has that
   * number as `sentSeq`.
   */
  function send(
    peer: Did,
    plaintext: Uint8Array,
    options: SendOptions = {},
  ): Promise<SentMessage | null> {
    const previous = turns.get(peer) ?? Promise.resolve();
    const run = sendAfter(previous, peer, plaintext, options);
    const end = () => {
      if (turns.get(peer) === turn) turns.delete(peer);
    };
    // The next message to this peer waits until this one (`run`) is done. `run` may fail while
    // earlier messages (`previous`) are still being sent, so the next one also waits for these, but
    // at most `TURN_MS`.
    const inTime = limitTime(previous, TURN_MS, () => new Error('late'));
    const turn = Promise.allSettled([inTime, run]).then(end);
    turns.set(peer, turn);
    return run;
  }

  async function sendAfter(
    previous: Promise<void>,
    peer: Did,
    plaintext: Uint8Array,
    options: SendOptions,
  ): Promise<SentMessage | null> {
    const { messageType, peerOnly } = options;
    const mark = startSendTrace(ports.callTiming, peer, plaintext, options);
    const [own, transport] = [account.session(), account.transport()];
    if (!own || !transport) throw new Error('relay-service 未启动');
    console.log('[relay-service] send → peer=', peer, 'self=', own.did);
    const outgoing = { own, transport, peer, plaintext, options, mark };

    const isReceipt = isReceiptType(messageType);
    const isToSelf = bodyOf(peer) === bodyOf(own.did);
    // Prepares the connection to the relay while the stores are asked for the recipient's devices,
    // but only for messages that the user waits for.
    if (!isReceipt && !isToSelf && !options.envelopeSink) transport.preparePublish?.();
    const about = { own, peer, messageType, peerOnly, mark };
    const { deviceHex } = options.envelopeSink ? options : {};
    const targets = await findTargets(about, deviceHex).catch((error) => {
      if (hasCode(error, DEVICE_REMOVED)) void ports.requestDeviceCheck('send-failed');
      throw error;
    });
    if (targets.length === 0) {
      mark('skipped', { reason: 'no_devices' });
      if (isReceipt || isToSelf) return null;
      throw await noDevicesError(peer);
    }
    const mayBegin = !isReceipt || options.allowHandshake;
    const prekeys = mayBegin ? await fetchMissingKeys(targets, about) : new Map();

    const urgent = messageType !== undefined && isAnyCallMessageType(messageType);
    mark('order_wait');
    if (!urgent) await limitTime(previous, TURN_MS, () => new Error('late')).catch(() => {});
    mark('lock_wait');
    const message = await withSessionLock(() => seal(outgoing, targets, prekeys), {
      priority: sendLockPriority(messageType, { urgent, isReceipt }),
      ikPub: own.ikPub,
    });
    if (!message) return null;
    const sent = await publish(outgoing, message);
    if (targets.some(({ ownerHex }) => ownerHex !== bodyOf(peer))) tellOwn(outgoing, message);
    return sent;
  }

  function checkAccount({ own, transport }: Outgoing): void {
    if (!account.sameAccount(own) || account.transport() !== transport) {
      throw new Error('send account changed');
    }
  }

  /**
   * Encrypts the message for the devices in `targets`. Returns undefined if there is nothing to
   * publish, for example because `envelopeSink` was given the encrypted message.
   */
  async function seal(
    outgoing: Outgoing,
    targets: readonly FanoutTarget[],
    prekeys: ReadonlyMap<string, PreKeyBundle>,
  ): Promise<(SentMessage & { payload: Uint8Array }) | undefined> {
    const { own, transport, peer, plaintext, options, mark } = outgoing;
    const { messageType, allowHandshake = false, envelopeSink, reuseHlc } = options;
    mark('lock_acquired');
    checkAccount(outgoing);
    // Messages with an `envelopeSink` don't go over the relay. Others fail without a connection to
    // it, before they are encrypted: an encrypted message that is never sent uses up keys, and the
    // receiver can skip only a limited number of missing messages.
    if (transport.state === 'closed' && !envelopeSink) throw new Error('relay-service 未连接');
    const sessions = await openSessions(targets, { own, prekeys, messageType, allowHandshake });
    if (!sessions) {
      mark('skipped', { reason: 'no_sessions' });
      if (isReceiptType(messageType) || envelopeSink || bodyOf(peer) === bodyOf(own.did)) {
        return undefined;
      }
      throw new CodedError('ERR_NO_DEVICES', '对端设备暂无可用密钥');
    }

    mark('sessions_ready', { targets: sessions.length });
    if (envelopeSink) {
      const { envelope, wrapTargets } = await sealForDevices(sessions, { own, plaintext, mark });
      envelopeSink(encodeBundle(sdkBundleToWire(envelope, wrapTargets)));
      return undefined;
    }
    const [sender, receiver] = [did16(own.did), did16(peer)];
    const seq = options.reuseSeq ?? (await nextSeq(own.deviceId));
    try {
      const timestamp = serverTimeNow();
      const address = bytesToHex(sessionAddr(sender, receiver));
      const next = () => advanceSendHlc(address, timestamp);
      const hlc = reuseHlc ?? (await (options.takeClock ? options.takeClock(next) : next()));
      const deviceId = hexToBytes(own.deviceId);
      const head = { ...options, sender, receiver, deviceId, seq, hlc, timestamp };
      const request = { own, plaintext, nonce: nonceOf(head), mark };
      const { envelope: bundle, wrapTargets } = await sealForDevices(sessions, request);
      const payload = encodeOutbound({ ...head, bundle, targets: wrapTargets });
      const inits = wrapTargets.filter(({ init }) => init).length;
      console.log(
        ...['[relay-service] publishing seq=', seq, 'inits=', inits, '/', wrapTargets.length],
        ...['wraps=', bundle.wraps.length],
      );
      return { seq, hlc, payload };
    } catch (error) {
      throw withSentSeq(error, seq);
    }
  }

  async function publish(
    outgoing: Outgoing,
    { seq, hlc, payload }: SentMessage & { payload: Uint8Array },
  ): Promise<SentMessage> {
    const { own, transport, peer, options, mark } = outgoing;
    const { messageType } = options;
    const startedAt = receiptDiagNow();
    const note = (stage: 'publish_start' | 'publish_ok' | 'publish_failed') =>
      noteMessagePublish(stage, peer, own.deviceId, seq, messageType, startedAt);
    mark(isReceiptType(messageType) ? 'publish' : 'publish_start', { seq });
    note('publish_start');
    try {
      await options.beforePublish?.({ seq, hlc });
      checkAccount(outgoing);
      await transport.publish(publishTopic(peer), payload, { ephemeral: true });
    } catch (error) {
      console.warn('[relay-service] ✗ publish 失败 seq=', seq, ':', messageOf(error));
      mark('publish_failed', { seq });
      note('publish_failed');
      if (account.sameAccount(own)) void ports.requestDeviceCheck('send-failed');
      throw withSentSeq(error, seq);
    }
    mark('publish_done', { seq });
    note('publish_ok');
    console.log('[relay-service] ✓ published seq=', seq);
    return { seq, hlc };
  }

  /**
   * Sends the user's other devices their copy at once, if the message changes what the conversation
   * shows. They would also find it in the store, but usually look there only when the peer's
   * receipt arrives.
   */
  function tellOwn(
    { own, transport, options: { messageType } }: Outgoing,
    { payload }: { payload: Uint8Array },
  ): void {
    if (messageKind(messageType).ownCopy !== 'at once') return;
    transport
      .publish(publishTopic(own.did), payload, { ephemeral: true })
      .catch(logFailure('[relay-service] own devices not told:'));
  }

  return { send };
}

/**
 * Adds the sequence number of a failed attempt to its error, so that the next attempt can use the
 * same one.
 */
export function withSentSeq(error: unknown, sentSeq: number): unknown {
  return Object.assign(error instanceof Error ? error : new Error(String(error)), { sentSeq });
}
