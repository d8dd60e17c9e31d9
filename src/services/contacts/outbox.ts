import { bodyOf, type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { createQueue } from '@/lib/queue';
import { receivedDid, receivedInteger } from '@/lib/received-values';
import type { RemoteContact } from './contact-types';

/**
 * A change that the store hasn't confirmed yet. This record is stored unencrypted, so the text of a
 * remark isn't part of it. `send` reads that text from the contact.
 */
export interface UnsentChange {
  did: Did;
  change: (typeof CHANGES)[number];
  /**
   * When the user has lifted a block, by this phone's clock. Without a connection, the store hears of
   * it much later, and what was written in between must not be hidden.
   */
  until?: number | undefined;
}

const CHANGES = ['add', 'remark', 'block', 'unblock'] as const;

export interface OutboxPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  kvRemove(key: string): Promise<void>;
  send(change: UnsentChange): Promise<unknown>;
}

export type Outbox = ReturnType<typeof createOutbox>;

/**
 * Changes that the store hasn't confirmed yet. The store's lists decide who is a contact and who is
 * blocked, so without this record the next start would undo a change made offline.
 */
export function createOutbox(owner: Did, { kvGet, kvSet, kvRemove, send }: OutboxPorts) {
  const key = `contacts.unsent.v1.${didHex(owner)}`;
  const unsent = new Map<string, UnsentChange>();
  /**
   * The slots (see `slotOf`) of the changes since the app's start. If an earlier run of the app has
   * stored an unsent change for one of them, that change is outdated.
   */
  const changedHere = new Set<string>();
  let isRead = false;

  const storing = createQueue();
  /** Runs the requests for the same slot (see `slotOf`) one after another, in their order. */
  const inTurn = createKeyedQueue();

  async function read(): Promise<void> {
    if (isRead) return;
    const stored = await kvGet(key).catch(nothingIfDamaged);
    for (const change of Array.isArray(stored) ? stored.flatMap(unsentChangeIn) : []) {
      if (!changedHere.has(slotOf(change))) unsent.set(slotOf(change), change);
    }
    isRead = true;
  }

  /**
   * Saves the unsent changes. Rejects if those from an earlier run of the app can't be read now, so
   * that they aren't overwritten. Damaged ones are dropped.
   */
  async function save(): Promise<void> {
    await read();
    await kvSet(key, [...unsent.values()]);
  }

  function note(slot: string, change?: UnsentChange): void {
    changedHere.add(slot);
    if (change) unsent.set(slot, change);
    else unsent.delete(slot);
    storing(save).catch(logFailure('[contacts] 待回写变更保存失败:'));
  }

  const sendNewest = (slot: string): Promise<void> =>
    inTurn(slot, async () => {
      const change = unsent.get(slot);
      if (!change) return;
      await send(change);
      if (unsent.get(slot) === change) note(slot);
    });

  return {
    /**
     * Saves a change to a contact and sends it to the store. Rejects if it couldn't be sent now. It
     * is kept anyway, and sent later.
     */
    add({ did, change, until }: UnsentChange): Promise<void> {
      const slot = slotOf({ did, change });
      // If the contact still has to be added to the store, the remark needs no request of its own,
      // because adding the contact also sends it.
      const isNew = change === 'remark' && unsent.get(slot)?.change === 'add';
      note(slot, { did, change: isNew ? 'add' : change, until });
      return sendNewest(slot);
    },

    /**
     * Runs a request that removes a contact or saves their remark. If it succeeds, an unsent `add`
     * or `remark` for this contact is dropped, because the request replaces it.
     */
    async write<T>(did: Did, task: () => Promise<T>): Promise<T> {
      const slot = slotOf({ did, change: 'add' });
      return inTurn(slot, async () => {
        const result = await task();
        note(slot);
        return result;
      });
    },

    hasUnsent: (): boolean => unsent.size > 0,

    /** Sends all unsent changes, and waits for those that are being sent already. */
    async flush(): Promise<void> {
      await storing(read);
      const sends = [...unsent.keys()].map((slot) =>
        sendNewest(slot).catch(logFailure('[contacts] 关系边回写失败:')),
      );
      await Promise.all(sends);
    },

    /** Forgets all unsent changes, because the identity is removed from this device. */
    discard(): Promise<void> {
      unsent.clear();
      isRead = true;
      return storing(() => kvRemove(key));
    },

    /** Returns a copy of the server's list of contacts with the unsent changes applied. */
    withUnsentContacts(contacts: readonly RemoteContact[]): RemoteContact[] {
      const all = new Map(contacts.map((contact) => [bodyOf(contact.did), contact]));
      for (const { did, change } of unsent.values()) {
        // An entry with only a DID lets `mergeRemoteContact` keep the names and the remark that
        // this device has stored. The server's may be older.
        if (change === 'add' || change === 'remark') all.set(bodyOf(did), { did });
      }
      return [...all.values()];
    },

    /** Returns a copy of the server's list of blocked people with the unsent changes applied. */
    withUnsentBlocks(blocked: readonly Did[]): Did[] {
      const all = new Map(blocked.map((did) => [bodyOf(did), did]));
      for (const { did, change } of unsent.values()) {
        if (change === 'block') all.set(bodyOf(did), did);
        if (change === 'unblock') all.delete(bodyOf(did));
      }
      return [...all.values()];
    },
  };
}

/**
 * Returns the slot of a change. Two changes with the same slot replace each other: only the last
 * one is sent.
 */
const slotOf = ({ did, change }: UnsentChange): string =>
  `${change === 'block' || change === 'unblock' ? 'block' : 'contact'}.${bodyOf(did)}`;

function unsentChangeIn(stored: unknown): UnsentChange[] {
  const {
    did: text,
    change: name,
    until,
  } = Object(stored) as Partial<Record<keyof UnsentChange, unknown>>;
  const did = receivedDid(text);
  const change = CHANGES.find((each) => each === name);
  return did && change ? [{ did, change, until: receivedInteger(until) }] : [];
}
