import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-time';
import { bodyOf, type Did } from '@/lib/did';
import { hasCode, logFailure, messageOf } from '@/lib/errors';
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

/** A message waits so long for the one before it to the same peer. */
const TURN_MS = 15_000;

/** What makes the place of a message in its conversation, together with this device. */
export interface SentMessage {
  seq: number;
  hlc: HlcStamp;
}

export interface SendOptions extends MessageRemarks {
  /** Lets a receipt begin sessions with devices that have none. */
  allowHandshake?: boolean | undefined;
  /** Spares the own other devices a copy. */
  peerOnly?: boolean | undefined;
  /** A number that an earlier attempt took: the same message keeps its id. */
  reuseSeq?: number | undefined;
  /** The clock of that attempt: the message keeps its place too. */
  reuseHlc?: HlcStamp | undefined;
  /** Chooses the clock otherwise. `next` gives the next one of the conversation. */
  takeClock?: ((next: () => Promise<HlcStamp>) => Promise<HlcStamp>) | undefined;
  /** For whoever has to remember both. The message goes out only when this has ended well. */
  beforePublish?: ((message: SentMessage) => Promise<void>) | undefined;
  /** Takes the sealed bundle, which then isn't published. */
  envelopeSink?: ((bundle: Uint8Array) => void) | undefined;
  /** With `envelopeSink`: seals for this device of the peer alone, if it has a session. */
  deviceHex?: string | undefined;
}

export interface PlaintextSenderPorts {
  account: Pick<RunningAccount, 'session' | 'transport' | 'sameAccount'>;
  callTiming: CallTraces;
  /** Has somebody look whether this device was revoked. */
  requestDeviceCheck(reason: 'send-failed'): Promise<void>;
}

/** One message on its way, for the device and over the transport that it began with. */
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

/** Seals messages to one identity, or to the own other devices, and publishes them. */
export function createPlaintextSender(ports: PlaintextSenderPorts) {
  const { account } = ports;
  /** The last message to each peer, while it is under way. */
  const turns = new Map<Did, Promise<void>>();

  /**
   * Null when nothing was published and that is no failure. A failure that comes after the message had
   * its number has it as `sentSeq`.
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
    // One that fails early mustn't let the next overtake those that still wait.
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
    // Where somebody waits, the first round trip to the relay passes while the stores are asked.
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
      throw new Error('对端无可用设备(未注册/全吊销)');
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

  /** Nothing when there is nobody to seal for, or when somebody else carries the bundle. */
  async function seal(
    outgoing: Outgoing,
    targets: readonly FanoutTarget[],
    prekeys: ReadonlyMap<string, PreKeyBundle>,
  ): Promise<(SentMessage & { payload: Uint8Array }) | undefined> {
    const { own, transport, peer, plaintext, options, mark } = outgoing;
    const { messageType, allowHandshake = false, envelopeSink, reuseHlc } = options;
    mark('lock_acquired');
    checkAccount(outgoing);
    // What is sealed and never sent uses up keys, and the other side bears only so many gaps.
    if (transport.state === 'closed' && !envelopeSink) throw new Error('relay-service 未连接');
    const sessions = await openSessions(targets, { own, prekeys, messageType, allowHandshake });
    if (!sessions) {
      mark('skipped', { reason: 'no_sessions' });
      if (isReceiptType(messageType) || envelopeSink || bodyOf(peer) === bodyOf(own.did)) {
        return undefined;
      }
      throw new Error('对端设备暂无可用密钥');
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
   * The store keeps the copies for the own other devices, but they would only look when the peer answers.
   * Here they come at once, for those who have both before them: what was said, and how a call ended.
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

/** Tells whoever sends again which number the failed attempt took. */
export function withSentSeq(error: unknown, sentSeq: number): unknown {
  return Object.assign(error instanceof Error ? error : new Error(String(error)), { sentSeq });
}
