import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import { CodedError, hasCode, logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import {
  backoffMs,
  canRetry,
  isPermanentFailure,
  isTooEarly,
  senderWaitMs,
} from '@/services/chat/outbox-policy';
import { OutboxWakeups } from '@/services/chat/outbox-wakeups';
import { keptChanges, type UnsentChange } from '@/services/chat/tables/kept-changes';
import { conversationById, messageById } from './in-memory';
import { anchorFromLocalId } from './message-ids';
import { findStored } from './older-messages';
import { reasonOf } from './text-delivery';

/**
 * After this time, an edit or reaction that couldn't be sent is undone. It is long enough for most
 * outages, but the screen must not show an unsent change for ever.
 */
const GIVE_UP_MS = 24 * 3_600_000;
/**
 * The time between attempts to send a change after the first few have failed. Each attempt encrypts
 * it as a new message, and a receiver that misses too many messages can't decrypt later ones. When
 * the connection returns, the change is sent at once.
 */
const LONG_WAIT_MS = 15 * 60_000;
/**
 * The code of the error for a change whose message has no final id yet. Until it has one, trying
 * again doesn't help.
 */
const NOT_YET = 'ERR_CHANGE_NOT_YET';

interface UnsentChangePorts {
  /** Sends the message's present text or, with an `emoji`, whether the user reacts with it now. */
  send(conversation: Conversation, message: ChatMessage, emoji: string): Promise<unknown>;
  /** Undoes a change that will never be sent. */
  takeBack(change: UnsentChange): void;
}

type Change = Pick<UnsentChange, 'conversationId' | 'id' | 'emoji' | 'changedAt'> & {
  wasOn?: boolean;
};

/** An unsent change, with the number of its failed attempts and the time of the next one. */
interface Waiting extends UnsentChange {
  tries: number;
  nextAt: number;
}

/**
 * Keeps own edits and reactions until they are sent. Only the fact that a message has changed is
 * stored. Each attempt sends the message's present state, so the newest change always wins:
 *
 *   noted ──> sent ──────────────────────────────> forgotten
 *         └─> failed ──> 1 s … 5 min, then every 15 min, or when the connection is back ──> sent …
 *                    └─> refused, or a day has passed ──> taken back
 */
export function createUnsentChanges(state: MessageState, ports: UnsentChangePorts) {
  const waiting = new Map<string, Waiting>();
  const wakeups = new OutboxWakeups(sendDue);
  const runs = createSharedRuns<void>();

  /**
   * Remembers an own edit or reaction that must be sent. Call this before the message itself is
   * changed: if the app ends in between, the screen can't show a change that is never sent.
   */
  function note({ wasOn = false, ...change }: Change): void {
    const before = waiting.get(keyOf(change));
    add({
      ...change,
      begunAt: before?.begunAt ?? change.changedAt,
      wasOn: before?.wasOn ?? wasOn,
    });
  }

  function add(change: UnsentChange): void {
    const key = keyOf(change);
    waiting.set(key, { ...change, tries: 0, nextAt: 0 });
    if (state.ownerDid) keptChanges.putUnsent(state.ownerDid, change).catch(logWriteFailure);
  }

  function forget(change: UnsentChange): void {
    const key = keyOf(change);
    waiting.delete(key);
    wakeups.cancel(key);
    if (state.ownerDid) keptChanges.removeUnsent(state.ownerDid, change).catch(logWriteFailure);
  }

  /**
   * Sends an edit of a message, or a reaction to it. If the user changes the same text or reaction
   * again in the meantime, the new state is sent afterwards.
   */
  const send = (key: string): Promise<void> =>
    runs.run(key, async () => {
      for (let change = waiting.get(key); change; change = waiting.get(key)) {
        const failure = await attempt(change).then(() => null, Object);
        if (waiting.get(key) !== change) continue;
        if (failure) return postpone(change, failure);
        forget(change);
      }
    });

  async function attempt({ conversationId, id, emoji }: UnsentChange): Promise<void> {
    const conversation = conversationById(state, conversationId);
    const message =
      messageById(conversation, id) ?? (await findStored(state.ownerDid, conversationId, id));
    // The change waits until `renameUnsent` brings the message's final id. If the message was
    // deleted, the next start of the app removes the change.
    if (!conversation || !anchorFromLocalId(id)) throw new CodedError(NOT_YET);
    // If the user has deleted the message on this device, there is nothing to send.
    if (!message) return;
    await ports.send(conversation, message, emoji);
  }

  function postpone(change: Waiting, failure: object): void {
    if (hasCode(failure, NOT_YET)) return;
    const reason = reasonOf(failure);
    const now = serverTimeNow();
    const age = now - change.changedAt;
    const isTry = !isTooEarly(reason);
    const isTooLate = isTry && age > GIVE_UP_MS && !canRetry(change.tries);
    const isGivenUp = isPermanentFailure(reason) || isTooLate;
    const { id, tries } = change;
    trace('tx.change', { id, err: reason.slice(0, 160), tries, res: isGivenUp ? 'lost' : 'waits' });
    if (isGivenUp) {
      forget(change);
      ports.takeBack(change);
      return;
    }
    const retryMs = canRetry(tries) ? backoffMs(tries) : LONG_WAIT_MS;
    const wait = isTry ? retryMs : senderWaitMs(age);
    const postponed = { ...change, tries: tries + Number(isTry), nextAt: now + wait };
    waiting.set(keyOf(change), postponed);
    wakeups.schedule(keyOf(change), postponed.nextAt);
  }

  async function sendAll(isDue: (change: Waiting) => boolean = () => true): Promise<void> {
    const due = [...waiting.entries()].filter(([, change]) => isDue(change));
    await Promise.all(due.map(([key]) => send(key)));
  }

  function sendDue(): Promise<void> {
    const now = serverTimeNow();
    return sendAll(({ nextAt }) => nextAt <= now);
  }

  return {
    note,
    sendNoted: (change: Pick<UnsentChange, 'id' | 'emoji'>): void => void send(keyOf(change)),
    isUnsent: (change: Pick<UnsentChange, 'id' | 'emoji'>): boolean => waiting.has(keyOf(change)),

    /**
     * Names the waiting changes of an own message by its final id, because they can only be sent
     * with that one. Call this when the message has got the id.
     */
    renameUnsent(formerId: MessageRowId, id: MessageRowId): void {
      for (const { tries, nextAt, ...change } of [...waiting.values()]) {
        if (change.id !== formerId) continue;
        forget(change);
        add({ ...change, id });
        void send(keyOf({ ...change, id }));
      }
    },

    /** Sends the edits and reactions that were still unsent when the app ended. */
    async resumeUnsentChanges(): Promise<void> {
      const owner = state.ownerDid;
      const changes = owner ? await keptChanges.unsent(owner) : [];
      if (state.ownerDid !== owner) return;
      for (const change of changes) {
        const key = keyOf(change);
        if (!waiting.has(key)) waiting.set(key, { ...change, tries: 0, nextAt: 0 });
      }
      await sendDue();
    },

    /** Sends all waiting edits and reactions at once. To be called when the connection is back. */
    sendUnsentChanges: (): Promise<void> => sendAll(),

    stopUnsentChanges(): void {
      waiting.clear();
      wakeups.clear();
      runs.forgetAll();
    },
  };
}

const keyOf = ({ id, emoji }: Pick<UnsentChange, 'id' | 'emoji'>): string => `${id} ${emoji}`;

const logWriteFailure = logFailure('[chat] 写库失败:');
