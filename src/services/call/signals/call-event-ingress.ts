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
import { incomingCallHints } from './incoming-call-hints';
import type { InboundCallSignal } from './signaling-client';

export const CALL_EVENT_BUFFER_CAPACITY = 512;

/**
 * An event that can't be handled yet is dropped after this time. Repeats of an event are recognised
 * for as long.
 */
export const CALL_EVENT_RETENTION_MS = 120_000;

/** A call signal, together with data about the message that contained it. */
export type CallEvent = InboundCall['context'] & { signal: InboundCallSignal };

export interface CallEventConsumer {
  /** Whether the event can be handled now. If not, it waits in the buffer. */
  accepts(event: CallEvent): boolean;
  consume(event: CallEvent): Promise<void>;
}

export type CallIngressResult =
  | 'delivered'
  /** The event is for another user than the signed-in one. */
  | 'foreign'
  /**
   * The event is dropped, because its call is over, it is damaged, or it is the user's own invite
   * to a group meeting.
   */
  | 'suppressed'
  | 'duplicate'
  /** The event waits, because the code that handles it isn't ready yet. */
  | 'buffered';

const ENDS: readonly CallKind[] = [
  'call.cancel',
  'call.reject',
  'call.busy',
  'call.hangup',
  'call.missed',
];

/**
 * Collects call events from the relay, pushes and stores, each of which may deliver the same
 * event.
 *
 *     accept ── another identity's ──────────────> foreign
 *       │   └── damaged, own group invite ───────> suppressed
 *       │   └── taken in before, or just now ────> duplicate
 *     an end leaves a mark; an invite that finds one ─> suppressed
 *       │
 *     can a consumer handle it now? ── no ──> buffered ── flush ──┐
 *       └── yes ── one after another ────────────────────────────────> delivered
 *
 * If handling an event fails, the event is forgotten, so that its message can deliver it again. A
 * buffered event returns to the buffer instead.
 */
export function createCallEventIngress({
  terminals,
  now = serverTimeNow,
}: {
  terminals: CallTerminalStore;
  now?(): number;
}) {
  let account: Did | null = null;
  /**
   * Stands for the signed-in user. It is replaced when another user signs in, so that events for
   * the former user have no effect.
   */
  let epoch = {};
  let activation = Promise.resolve();
  let consumer: CallEventConsumer | undefined;
  let buffer: CallEvent[] = [];
  /** Events that were taken out of `buffer` but haven't been handled yet. */
  const leaving = new Set<CallEvent>();
  /** Events that `accept` is still processing. */
  const arriving = new Set<CallEvent>();
  /** When each event last arrived, so that repeated ones are recognised. */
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

  /**
   * Hands the event to the code for calls and meetings when it is its turn. If another user has
   * signed in by then, the event is dropped.
   */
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
      // The event waits in the buffer. The result must not be "duplicate", because the journal
      // would then delete the message before its event was handled.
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

  /**
   * Hands an event from any source to the code for calls and meetings, once that code is ready.
   * Rejects if handling the event fails, so that its message stays in the journal.
   */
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
    if (isInvite(signal) && isAnnounced(event)) linkCallRef(ref, meetingId);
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

    /**
     * Hands the buffered events that can be handled now to the code for calls and meetings. Rejects
     * with the first error.
     */
    async flush(): Promise<void> {
      const current = epoch;
      const taken = buffer.filter((event) => consumer?.accepts(event));
      buffer = buffer.filter((event) => !taken.includes(event));
      const runs = taken.map(async (event) => {
        leaving.add(event);
        try {
          await deliver(event);
          // The event's message is still in the journal and will be delivered again, maybe hours
          // later. An invite would then look like a missed call, and end the call that it has
          // started. So the event is remembered without a time limit, unless another user has
          // signed in meanwhile.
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

    /**
     * Marks a meeting as over, so that it stops ringing. Needed when no call event reports its end.
     */
    async noteMeetingEnded(did: Did, meetingId: string): Promise<void> {
      await activation;
      const current = epoch;
      if (!isCurrent(did)) return;
      await terminals.note(meetingId);
      if (epoch === current) suppressed.tell(meetingId);
    },

    /**
     * Lets a meeting ring again that was marked as over. Call this once the media server has
     * confirmed a new invite to it.
     */
    async noteVerifiedGroupInvite(did: Did, meetingId: string): Promise<void> {
      if (isCurrent(did)) await terminals.forget(meetingId);
    },

    hasTerminated: (meetingId: string): boolean => terminals.has(meetingId),

    /** Whether an event from this message is in the buffer or still being processed. */
    holds: (ref: string): boolean => [...waiting(), ...arriving].some((event) => event.ref === ref),

    /**
     * Calls the listener after each attempt to process a call event. The event may then have left
     * the buffer.
     */
    subscribeHandover: handedOver.add,
    /** The listener gets the ids of meetings that must stop ringing. */
    subscribeSuppressed: suppressed.add,
  };
}

/**
 * Identifies an event by its message, and new media keys also by their generation. The sender is
 * included because anyone can choose the reference of a message: otherwise a stranger could use up
 * the references of a caller's next invites, which would then never ring.
 */
const keyOf = ({ ref, signal: { type, peerDid, signal } }: CallEvent): string =>
  [ref, bodyOf(peerDid), type === 'call.group_rekey' ? (signal.generation ?? 0) : ''].join('|');

/**
 * Whether the push that named this message, if there was one, named the same caller. Anyone can
 * choose the reference of a message: otherwise a stranger's call would be shown by the notification
 * that names somebody else.
 */
function isAnnounced({ ref, signal }: CallEvent): boolean {
  const named = incomingCallHints.announced(ref)?.callerDid;
  return !named || bodyOf(named) === bodyOf(signal.peerDid);
}

/** An answer from another device of this user also stops the ringing here. */
const isEnd = ({ type, fromSelf }: InboundCallSignal): boolean =>
  ENDS.includes(type) || (type === 'call.accept' && fromSelf);

const isInvite = ({ type }: InboundCallSignal): boolean =>
  type === 'call.invite' || type === 'call.group_invite';

/**
 * Whether this is an invite to a group meeting, and has its own id and deadline. Such an invite may
 * ring even if the meeting is marked as over, because the media server is asked first.
 */
const opensAnew = ({ type, signal }: InboundCallSignal): boolean =>
  type === 'call.group_invite' && signal.inviteWindow?.inviteId.length === 16;

export const callEventIngress = createCallEventIngress({ terminals: callTerminalStore });
