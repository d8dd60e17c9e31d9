import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { chatKv } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { nothingIfDamaged } from '@/lib/errors';
import { groupAddr } from '@/services/relay/addresses';
import { cursorKeyOf } from '@/services/relay/sync/pull-cursors';
import type { PullCursor } from '@/services/store/stored-messages';
import type { Doubt } from './intake';

/** Group stores keep messages for two weeks, so older ones can't be read again. */
const KEPT_MS = 14 * 24 * 3_600_000;
/**
 * For each group, the largest number of remembered senders whose messages were left out of the
 * chat.
 */
const MOST_DOUBTS = 100;

interface Doubts {
  /**
   * The place in the group's store from which messages are read again if the store was wrong about
   * a sender, for example by saying that they aren't a member. Undefined: from the beginning.
   */
  before?: PullCursor | undefined;
  /**
   * The senders whose messages were left out of the chat because of an answer of the store, for
   * example that the sender isn't a member. `at` is when that last happened.
   */
  list: readonly (Doubt & { at: number })[];
}

/**
 * Remembers whose messages in a group were left out because of what the store said about their
 * sender. The messages themselves aren't kept. If the store has lied, they are read again.
 */
export function createGroupDoubts(did: Did, groupId: string, signPubHex?: string) {
  const cursorKey = cursorKeyOf(did, bytesToHex(groupAddr(hexToBytes(groupId))));
  const key = [cursorKey, 'doubts', ...(signPubHex ? [signPubHex] : [])].join('.');

  async function load(): Promise<Doubts | undefined> {
    const stored = (await chatKv().get(key).catch(nothingIfDamaged)) as Doubts | null;
    const oldest = serverTimeNow() - KEPT_MS;
    const list = stored?.list.filter(({ at }) => at > oldest) ?? [];
    return list.length > 0 ? { before: stored?.before, list } : undefined;
  }

  return {
    list: async (): Promise<Doubts['list']> => (await load())?.list ?? [],

    /**
     * Remembers senders whose messages were left out of the chat because of what the store said
     * about them or their key, which may be a lie. `cursor` is a place in the store before these
     * messages. Only a limited number of senders is kept, so forged messages can't fill the
     * storage.
     */
    async note(doubts: readonly Doubt[], cursor: PullCursor | undefined): Promise<void> {
      if (doubts.length === 0) return;
      const { before, list } = (await load()) ?? { before: cursor, list: [] };
      const at = serverTimeNow();
      const byName = new Map(list.map((doubt) => [nameOf(doubt), doubt]));
      for (const doubt of doubts) {
        const isFull = byName.size >= MOST_DOUBTS && !byName.has(nameOf(doubt));
        if (!isFull) byName.set(nameOf(doubt), { ...doubt, at });
      }
      await chatKv().set(key, { before, list: [...byName.values()] });
    },

    /**
     * Sets the group's pull cursor back to before the first message that was left out of the chat.
     */
    async goBack(): Promise<void> {
      const doubts = await load();
      if (!doubts) return;
      const { before } = doubts;
      await (before ? chatKv().set(cursorKey, before) : chatKv().remove(cursorKey));
      // The list names senders whose messages were left out of the chat, for example because the
      // store said that they aren't members. It is deleted only after the pull cursor was set back,
      // because the app may close between the two.
      await chatKv().remove(key);
    },

    forget: (): Promise<void> => chatKv().remove(key),
  };
}

const nameOf = ({ sender, word }: Doubt): string =>
  `${sender} ${typeof word === 'string' ? word : Object.keys(word)}`;
