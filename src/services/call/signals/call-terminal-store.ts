import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { kvGet, kvSet } from '@/state/persist';

export const CALL_TERMINAL_STORE_TTL_MS = 120_000;
export const CALL_TERMINAL_STORE_CAPACITY = 512;

interface EndedMeeting {
  meetingId: string;
  /** When this device learned that the meeting has ended, in server time. */
  at: number;
}

interface CallTerminalPorts {
  kv: { get(key: string): Promise<unknown>; set(key: string, value: unknown): Promise<void> };
  now?(): number;
}

export type CallTerminalStore = ReturnType<typeof createCallTerminalStore>;

/** Remembers for a while which meetings have ended, so that a late invite doesn't ring. */
export function createCallTerminalStore({ kv, now = serverTimeNow }: CallTerminalPorts) {
  /** When this device learned of each meeting's end, by meeting id, newest last. */
  const endedAt = new Map<string, number>();
  const inTurn = createQueue();
  let account: Did | null = null;

  const keyOf = (did: Did): string => `call.terminals.v1:${did}`;

  /**
   * Forgets meetings that ended long ago, and the oldest if there are too many. Returns whether it
   * forgot any.
   */
  function prune(): boolean {
    const before = endedAt.size;
    const oldest = now() - CALL_TERMINAL_STORE_TTL_MS;
    for (const [meetingId, at] of endedAt) {
      const isOver = at < oldest || endedAt.size > CALL_TERMINAL_STORE_CAPACITY;
      if (isOver) endedAt.delete(meetingId);
    }
    return endedAt.size < before;
  }

  function insert({ meetingId, at }: EndedMeeting): void {
    endedAt.delete(meetingId);
    endedAt.set(meetingId, at);
  }

  async function save(): Promise<void> {
    if (!account) return;
    const key = keyOf(account);
    const meetings = [...endedAt].map(([meetingId, at]): EndedMeeting => ({ meetingId, at }));
    await inTurn(() => kv.set(key, meetings));
  }

  return {
    /** Loads which of this user's meetings have ended. If that fails, the list starts empty. */
    async activateAccount(did: Did): Promise<void> {
      account = did;
      endedAt.clear();
      try {
        const saved = await inTurn(() => kv.get(keyOf(did)));
        if (account !== did || !Array.isArray(saved)) return;
        for (const meeting of saved) if (isEndedMeeting(meeting)) insert(meeting);
        if (prune()) await save();
      } catch (error) {
        logFailure('[call-terminal] loading tombstones failed, starting empty:')(error);
      }
    },

    deactivate(): void {
      account = null;
      endedAt.clear();
    },

    has(meetingId: string): boolean {
      prune();
      return endedAt.has(meetingId);
    },

    /** Remembers that a meeting has ended. Rejects if that couldn't be saved. */
    async note(meetingId: string): Promise<void> {
      if (!account || !meetingId) return;
      insert({ meetingId, at: now() });
      prune();
      await save();
    },

    async forget(meetingId: string): Promise<void> {
      if (endedAt.delete(meetingId)) await save();
    },
  };
}

function isEndedMeeting(value: unknown): value is EndedMeeting {
  const { meetingId, at } = Object(value);
  return typeof meetingId === 'string' && meetingId !== '' && Number.isFinite(at);
}

export const callTerminalStore = createCallTerminalStore({
  kv: { get: (key) => kvGet(key), set: (key, value) => kvSet(key, value) },
});
