import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { MessageRowId } from '@/services/chat/chat-records';
import { type EarlyChange, keptChanges } from '@/services/chat/tables/kept-changes';

/**
 * How many edits and reactions are kept while their messages are missing. This is enough for a
 * lively group.
 */
export const MAX_EARLY_CHANGES = 500;
/**
 * The maximum length of all edits and reactions together that wait for their messages, in UTF-16
 * units. It is limited because they are read at each start of the app.
 */
const MAX_EARLY_LENGTH = 4_000_000;
/** An edit or reaction is dropped after this time, because its message will never arrive. */
const MAX_AGE_MS = 30 * 24 * 3_600_000;

/** Keeps edits and reactions whose message hasn't arrived yet, in memory and in the database. */
export function createEarlyChanges(state: MessageState) {
  let owner: Did | null = null;
  /** The edits and reactions that wait for their messages, oldest first. */
  let kept: readonly EarlyChange[] = [];

  function ofOwner(): readonly EarlyChange[] {
    if (owner !== state.ownerDid) {
      owner = state.ownerDid;
      kept = [];
    }
    return kept;
  }

  function drop(entries: readonly EarlyChange[]): void {
    kept = kept.filter((entry) => !entries.includes(entry));
    for (const entry of entries) {
      if (owner) keptChanges.removeEarly(owner, entry).catch(logWriteFailure);
    }
  }

  function giveUp(entries: readonly EarlyChange[]): void {
    for (const { id } of entries) trace('rx.change', { id, res: 'lost' });
    drop(entries);
  }

  return {
    keep(chat: string, id: MessageRowId, change: string): void {
      const entry = { chat, id, change, keptAt: serverTimeNow() };
      kept = [...ofOwner().filter((other) => !isSame(other, entry)), entry];
      if (owner) keptChanges.putEarly(owner, entry).catch(logWriteFailure);
      while (kept.length > MAX_EARLY_CHANGES || lengthOf(kept) > MAX_EARLY_LENGTH) {
        giveUp(oldestOfFullestChat(kept));
      }
    },

    /**
     * Returns the edits and reactions that have waited for this message. The database keeps them
     * until `forget` is called.
     */
    take(chat: string, id: MessageRowId): readonly EarlyChange[] {
      const taken = ofOwner().filter((entry) => entry.chat === chat && entry.id === id);
      if (taken.length > 0) kept = kept.filter((entry) => !taken.includes(entry));
      return taken;
    },

    forget: drop,

    /** Reads and returns the edits and reactions that were waiting when the app ended. */
    async load(): Promise<EarlyChange[]> {
      const { ownerDid } = state;
      const stored = ownerDid ? await keptChanges.early(ownerDid) : [];
      if (state.ownerDid !== ownerDid) return [];
      const others = ofOwner().filter((entry) => !stored.some((other) => isSame(other, entry)));
      kept = [...stored, ...others];
      giveUp(stored.filter(({ keptAt }) => serverTimeNow() - keptAt > MAX_AGE_MS));
      return stored.filter((entry) => kept.includes(entry));
    },
  };
}

const isSame = (a: EarlyChange, b: EarlyChange): boolean =>
  a.chat === b.chat && a.id === b.id && a.change === b.change;

const lengthOf = (kept: readonly EarlyChange[]): number =>
  kept.reduce((sum, { chat, id, change }) => sum + chat.length + id.length + change.length, 0);

/**
 * If too many edits and reactions wait for their messages, the chat in which they take up the most
 * space loses its oldest. So somebody who sends them for invented messages can't displace those of
 * other chats.
 */
function oldestOfFullestChat(kept: readonly EarlyChange[]): EarlyChange[] {
  const lengths = new Map<string, number>();
  for (const entry of kept) {
    lengths.set(entry.chat, (lengths.get(entry.chat) ?? 0) + lengthOf([entry]));
  }
  const most = Math.max(...lengths.values());
  return kept.filter(({ chat }) => lengths.get(chat) === most).slice(0, 1);
}

const logWriteFailure = logFailure('[chat] 写库失败:');
