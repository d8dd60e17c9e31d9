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
import { storedMessages } from './stored-messages';
import { reasonOf } from './text-delivery';

/** An outage can be long, and nobody minds a late change. But it can't show as done for ever. */
const GIVE_UP_MS = 24 * 3_600_000;
/**
 * Once the first tries have failed. Each seals the change, and the devices that get none of it bear only
 * so many missing messages. A connection that is back sends it at once.
 */
const LONG_WAIT_MS = 15 * 60_000;
/** Nobody could be told now, and no later attempt alone would change that. */
const NOT_YET = 'ERR_CHANGE_NOT_YET';

interface UnsentChangePorts {
  /** Tells the others how the message is now: its text, or whether the emoji is on it. */
  send(conversation: Conversation, message: ChatMessage, emoji: string): Promise<unknown>;
  /** Nobody will ever hear of it. */
  takeBack(change: UnsentChange): void;
}

type Change = Pick<UnsentChange, 'conversationId' | 'id' | 'emoji' | 'changedAt'> & {
  wasOn?: boolean;
};

/** With its failed attempts, and the time of the next one. */
interface Waiting extends UnsentChange {
  tries: number;
  nextAt: number;
}

/**
 * Own edits and reactions until everybody has them. It is only noted which message has changed, and
 * what goes out is how it is by then, so that the newest change counts:
 *
 *   noted ──> sent ──────────────────────────────> forgotten
 *         └─> failed ──> 1 s … 5 min, then every 15 min, or once there is a connection ──> sent …
 *                    └─> refused, or a day has passed ──> taken back
 */
export function createUnsentChanges(state: MessageState, ports: UnsentChangePorts) {
  const waiting = new Map<string, Waiting>();
  const wakeups = new OutboxWakeups(sendDue);
  const runs = createSharedRuns<void>();

  /** Before the change itself is written: whatever is cut off, nothing shows that isn't sent. */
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

  /** One at a time for each message and emoji. What changes meanwhile goes out next. */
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
      messageById(conversation, id) ??
      (state.ownerDid && (await storedMessages.find(state.ownerDid, conversationId, id)));
    // The next start knows whether it is gone for good, and `renameUnsent` brings the final id.
    if (!conversation || !anchorFromLocalId(id)) throw new CodedError(NOT_YET);
    // Whoever deleted it here has nothing more to say about it.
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
    send: (change: Pick<UnsentChange, 'id' | 'emoji'>): void => void send(keyOf(change)),
    isUnsent: (change: Pick<UnsentChange, 'id' | 'emoji'>): boolean => waiting.has(keyOf(change)),

    /** An own message has its final id now, without which nobody could be told. */
    renameUnsent(formerId: MessageRowId, id: MessageRowId): void {
      for (const { tries, nextAt, ...change } of [...waiting.values()]) {
        if (change.id !== formerId) continue;
        forget(change);
        add({ ...change, id });
        void send(keyOf({ ...change, id }));
      }
    },

    /** Goes on with what waited when the app ended. */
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

    /** The phone has a connection again. */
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
