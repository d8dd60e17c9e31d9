import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { createListeners } from '@/lib/listeners';
import { createQueue } from '@/lib/queue';
import { createSharedRuns } from '@/lib/shared-runs';
import { validTerminal } from '@/services/chat/call-terminal';
import type { CallKind } from '@/services/relay/call-signal';
import type { InboundCall } from '@/services/relay/dispatch/message-dispatcher';
import { linkCallRef } from './call-ref-links';
import { type CallTerminalStore, callTerminalStore } from './call-terminal-store';
import type { InboundCallSignal } from './signaling-client';

export const CALL_EVENT_BUFFER_CAPACITY = 512;

/** How long an event waits for somebody who takes it, and how long a repeat is known for one. */
export const CALL_EVENT_RETENTION_MS = 120_000;

/** A signal with the message that brought it. */
export type CallEvent = InboundCall['context'] & { signal: InboundCallSignal };

export interface CallEventConsumer {
  /** Whether somebody is there for it. */
  accepts(event: CallEvent): boolean;
  consume(event: CallEvent): Promise<void>;
}

export type CallIngressResult =
  | 'delivered'
  /** For another identity than the signed-in one. */
  | 'foreign'
  /** The call is over, or nobody is to hear of it. */
  | 'suppressed'
  | 'duplicate'
  /** Nobody was there for it: it waits. */
  | 'buffered';

const ENDS: readonly CallKind[] = [
  'call.cancel',
  'call.reject',
  'call.busy',
  'call.hangup',
  'call.missed',
];

/**
 * Where call events of all roads meet: the relay, pushes and stores may each bring the same one.
 *
 *     accept ── another identity's ──────────────> foreign
 *       │   └── damaged, own group invite ───────> suppressed
 *       │   └── taken in before, or just now ────> duplicate
 *     an end leaves a mark; an invite that finds one ─> suppressed
 *       │
 *     somebody takes it now? ── no ──> buffered ── flush ──┐
 *       └── yes ── one after another ─────────────────────────> delivered
 *
 * What fails on its way is forgotten, so that its message can bring it again.
 */
export function createCallEventIngress({
  terminals,
  now = serverTimeNow,
}: {
  terminals: CallTerminalStore;
  now?(): number;
}) {
  let account: Did | null = null;
  /** A new one for each identity: what waited for the former one ends without effect. */
  let epoch = {};
  let activation = Promise.resolve();
  let consumer: CallEventConsumer | undefined;
  let buffer: CallEvent[] = [];
  /** Out of the buffer, but not handed over yet. */
  const leaving = new Set<CallEvent>();
  /** Being taken in. */
  const arriving = new Set<CallEvent>();
  /** When each event was last taken in. */
  const seen = new Map<string, number>();
  const underWay = createSharedRuns<CallIngressResult>();
  const inTurn = createQueue();
  const handedOver = createListeners('[call-ingress] handover listener failed:');
  const suppressed = createListeners<[meetingId: string]>('[call-ingress] listener failed:');

  function begin(did: Did | null): void {
    account = did;
    epoch = {};
    buffer = [];
    seen.clear();
    underWay.forgetAll();
    arriving.clear();
  }

  const waiting = (): CallEvent[] => [...buffer, ...leaving];

  const isCurrent = (did: Did): boolean => account !== null && bodyOf(did) === bodyOf(account);

  function drop(event: CallEvent, what: string): void {
    seen.delete(keyOf(event));
    console.warn(`[call-ingress] ${what} buffered event ref=${event.ref} source=${event.source}`);
  }

  function prune(): void {
    const oldest = now() - CALL_EVENT_RETENTION_MS;
    for (const [key, at] of seen) if (at < oldest) seen.delete(key);
    while (buffer[0] && buffer[0].receivedAt < oldest) drop(buffer.shift() as CallEvent, 'expired');
  }

  /** What waits for an identity that is gone by then ends without effect. */
  function deliver(event: CallEvent): Promise<void> {
    const current = epoch;
    return inTurn(async () => {
      if (epoch === current) await consumer?.consume(event);
    });
  }

  async function takeIn(event: CallEvent): Promise<CallIngressResult> {
    const key = keyOf(event);
    if (!event.ref) return 'duplicate';
    if (seen.has(key)) {
      // Until somebody has it, its message must stay in the journal.
      if (waiting().some((held) => keyOf(held) === key)) return 'buffered';
      seen.set(key, now());
      return 'duplicate';
    }
    const current = epoch;
    const { signal } = event;
    const { meetingId } = signal.signal;
    seen.set(key, now());
    try {
      if (isEnd(signal)) await terminals.note(meetingId);
      if (epoch !== current) return 'foreign';
      if (isInvite(signal) && !opensAnew(signal) && terminals.has(meetingId)) {
        suppressed.tell(meetingId);
        return 'suppressed';
      }
      if (!consumer?.accepts(event)) {
        buffer.push(event);
        if (buffer.length > CALL_EVENT_BUFFER_CAPACITY)
          drop(buffer.shift() as CallEvent, 'evicted');
        return 'buffered';
      }
      await deliver(event);
      return epoch === current ? 'delivered' : 'foreign';
    } catch (error) {
      if (epoch === current) seen.delete(key);
      throw error;
    }
  }

  /** Fails when the event couldn't be handed on. */
  async function accept(event: CallEvent): Promise<CallIngressResult> {
    await activation;
    if (!isCurrent(event.accountDid)) return 'foreign';
    const { signal, ref } = event;
    const { terminal, meetingId } = signal.signal;
    if (terminal && !validTerminal(terminal)) {
      console.warn('[call-ingress] malformed terminal ignored');
      return 'suppressed';
    }
    if (signal.type === 'call.group_invite' && signal.fromSelf) return 'suppressed';

    prune();
    const key = keyOf(event);
    const running = underWay.get(key);
    if (running) {
      const result = await running.catch(() => null);
      if (result === null) return accept(event);
      return result === 'foreign' || result === 'buffered' ? result : 'duplicate';
    }
    if (isInvite(signal)) linkCallRef(ref, meetingId);
    arriving.add(event);
    return underWay
      .run(key, () => takeIn(event))
      .finally(() => {
        arriving.delete(event);
        handedOver.tell();
      });
  }

  return {
    activateAccount(did: Did): Promise<void> {
      if (account === did) return activation;
      begin(did);
      activation = terminals.activateAccount(did);
      return activation;
    },
    deactivate(): void {
      begin(null);
      terminals.deactivate();
    },

    bind(next: CallEventConsumer): void {
      consumer = next;
    },

    accept,

    /** Hands over what waits and is taken now. Fails with the first that couldn't be handed over. */
    async flush(): Promise<void> {
      const current = epoch;
      const taken = buffer.filter((event) => consumer?.accepts(event));
      buffer = buffer.filter((event) => !taken.includes(event));
      const runs = taken.map(async (event) => {
        leaving.add(event);
        try {
          await deliver(event);
          // Its message stayed in the journal and comes again, maybe after hours: by then an invite
          // would pass for a missed call, and end the one in which people talk.
          if (epoch === current) seen.set(keyOf(event), Number.POSITIVE_INFINITY);
        } catch (error) {
          if (epoch === current) buffer.push(event);
          throw error;
        } finally {
          leaving.delete(event);
          handedOver.tell();
        }
      });
      await Promise.allSettled(runs);
      await Promise.all(runs);
    },

    /** The meeting ended without an event that says so. */
    async noteMeetingEnded(did: Did, meetingId: string): Promise<void> {
      await activation;
      const current = epoch;
      if (!isCurrent(did)) return;
      await terminals.note(meetingId);
      if (epoch === current) suppressed.tell(meetingId);
    },

    /** Somebody was invited anew to a meeting that goes on. */
    async noteVerifiedGroupInvite(did: Did, meetingId: string): Promise<void> {
      if (isCurrent(did)) await terminals.forget(meetingId);
    },

    hasTerminated: (meetingId: string): boolean => terminals.has(meetingId),

    /** Whether an event of this message waits or is being taken in. */
    holds: (ref: string): boolean => [...waiting(), ...arriving].some((event) => event.ref === ref),

    /** Hears whenever `holds` may have changed. */
    subscribeHandover: handedOver.add,
    /** Hears of meetings for which nothing is to ring any more. */
    subscribeSuppressed: suppressed.add,
  };
}

/**
 * One message may carry the keys of several generations. Senders choose by which device and number a
 * message goes, so somebody else could use up the names of a caller's next ones, and no call would ring.
 */
const keyOf = ({ ref, signal: { type, peerDid, signal } }: CallEvent): string =>
  [ref, bodyOf(peerDid), type === 'call.group_rekey' ? (signal.generation ?? 0) : ''].join('|');

/** Also when another own device has answered. */
const isEnd = ({ type, fromSelf }: InboundCallSignal): boolean =>
  ENDS.includes(type) || (type === 'call.accept' && fromSelf);

const isInvite = ({ type }: InboundCallSignal): boolean =>
  type === 'call.invite' || type === 'call.group_invite';

/** With a window of its own, an invite is newer than any end. */
const opensAnew = ({ type, signal }: InboundCallSignal): boolean =>
  type === 'call.group_invite' && signal.inviteWindow?.inviteId.length === 16;

export const callEventIngress = createCallEventIngress({ terminals: callTerminalStore });
