import { bodyOf, type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { RemoteContact } from './contact-types';

/** The remark isn't kept here, but in the database, where nobody else can read it. */
export interface UnsentChange {
  did: Did;
  change: 'add' | 'remark' | 'block' | 'unblock';
}

interface OutboxPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  kvRemove(key: string): Promise<void>;
  send(change: UnsentChange): Promise<unknown>;
}

export type Outbox = ReturnType<typeof createOutbox>;

/**
 * Changes that an identity has made and its store hasn't confirmed. The store's lists decide who is a
 * contact and who is blocked, so without this a change made offline would be undone at the next start.
 */
export function createOutbox(owner: Did, { kvGet, kvSet, kvRemove, send }: OutboxPorts) {
  const key = `contacts.unsent.v1.${didHex(owner)}`;
  const unsent = new Map<string, UnsentChange>();
  /** What storage says of these is out of date. */
  const changedHere = new Set<string>();
  let isRead = false;

  const storing = createQueue();
  const turns = new Map<string, ReturnType<typeof createQueue>>();

  async function read(): Promise<void> {
    if (isRead) return;
    const stored = await kvGet(key).catch(nothingIfDamaged);
    for (const change of Array.isArray(stored) ? stored.filter(isUnsentChange) : []) {
      if (!changedHere.has(slotOf(change))) unsent.set(slotOf(change), change);
    }
    isRead = true;
  }

  /** What could not be read is never overwritten. */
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

  /** The store hears of one peer's changes in the order in which they were made. */
  function inTurn<T>(slot: string, task: () => Promise<T>): Promise<T> {
    const turn = turns.get(slot) ?? createQueue();
    turns.set(slot, turn);
    return turn(task);
  }

  const sendNewest = (slot: string): Promise<void> =>
    inTurn(slot, async () => {
      const change = unsent.get(slot);
      if (!change) return;
      await send(change);
      if (unsent.get(slot) === change) note(slot);
    });

  return {
    /** Fails when the change could not be sent now. It is kept all the same. */
    add({ did, change }: UnsentChange): Promise<void> {
      const slot = slotOf({ did, change });
      // The store has yet to hear of the contact, and adding it brings the remark along.
      const isNew = change === 'remark' && unsent.get(slot)?.change === 'add';
      note(slot, { did, change: isNew ? 'add' : change });
      return sendNewest(slot);
    },

    /** A write of the contact that its caller waits for. It settles what was unsent before. */
    async write<T>(did: Did, task: () => Promise<T>): Promise<T> {
      const slot = slotOf({ did, change: 'add' });
      return inTurn(slot, async () => {
        const result = await task();
        note(slot);
        return result;
      });
    },

    /** Waits for what is under way, and sends again what has failed. */
    async flush(): Promise<void> {
      await storing(read);
      const sends = [...unsent.keys()].map((slot) =>
        sendNewest(slot).catch(logFailure('[contacts] 关系边回写失败:')),
      );
      await Promise.all(sends);
    },

    /** For an identity that leaves this device for good. */
    discard(): Promise<void> {
      unsent.clear();
      isRead = true;
      return storing(() => kvRemove(key));
    },

    /** The store's list of contacts, as it will be once everything is sent. */
    withUnsentContacts(contacts: readonly RemoteContact[]): RemoteContact[] {
      const all = new Map(contacts.map((contact) => [bodyOf(contact.did), contact]));
      for (const { did, change } of unsent.values()) {
        // Nothing but the DID: names and remark stay as they are here.
        if (change === 'add' || change === 'remark') all.set(bodyOf(did), { did });
      }
      return [...all.values()];
    },

    /** The same for the list of those who are blocked. */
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

/** Of changes in one slot only the last one counts. */
const slotOf = ({ did, change }: UnsentChange): string =>
  `${change === 'block' || change === 'unblock' ? 'block' : 'contact'}.${bodyOf(did)}`;

function isUnsentChange(value: unknown): value is UnsentChange {
  const { did, change } = Object(value) as Partial<Record<keyof UnsentChange, unknown>>;
  return (
    typeof did === 'string' && ['add', 'remark', 'block', 'unblock'].some((each) => each === change)
  );
}
