import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { whileCurrent } from '@/lib/while-current';
import type { ContactList } from './contact-list';
import type { Contact } from './contact-types';
import type { Outbox } from './outbox';
import { remarkFrom } from './remark-text';

interface Reply {
  ok: boolean;
  updatedAt?: number;
}

export interface ContactWritePorts {
  pushDelete(peer: Did, owner: Did): Promise<Reply>;
  pushRemark(owner: Did, peer: Did, remark?: string): Promise<Reply>;
}

interface Neighbours {
  outboxOf(owner: Did): Outbox;
  onConfirmed(): void;
}

const stale = () => new CodedError('ERR_STALE_SESSION');

/** Removes or renames a contact on the server, and only then on this device. */
export function createContactWrites(
  list: ContactList,
  ports: ContactWritePorts,
  { outboxOf, onConfirmed }: Neighbours,
) {
  const busy = new Set<string>();

  async function write(
    did: Did,
    send: (owner: Did, peer: Did) => Promise<Reply>,
    apply: (before: Contact, reply: Reply) => void,
  ): Promise<void> {
    const owner = list.owner();
    if (!owner || !list.isLoadedFor(owner)) throw stale();
    const before = list.find(did);
    if (!before) throw new CodedError('ERR_CONTACT_NOT_FOUND');
    const key = `${bodyOf(owner)}/${bodyOf(did)}`;
    if (busy.has(key)) throw new CodedError('ERR_BUSY');

    busy.add(key);
    const sent = outboxOf(owner).write(before.did, async () => {
      const reply = await send(owner, before.did);
      if (!reply.ok) throw new CodedError('ERR_CONTACT_WRITE_FAILED');
      return reply;
    });
    try {
      const outcome = await whileCurrent(list.generation, async (step) => {
        const reply = await step(sent);
        onConfirmed();
        apply(before, reply);
      });
      if (outcome === 'stale') throw stale();
    } finally {
      busy.delete(key);
    }
  }

  return {
    removeContact: (did: Did): Promise<void> =>
      write(
        did,
        (owner, peer) => ports.pushDelete(peer, owner),
        () => {
          const current = list.find(did);
          if (current) list.drop(current);
        },
      ),

    /** Changes the user's name for a contact. An empty text removes it. */
    async setContactRemark(did: Did, text: string): Promise<void> {
      const remark = remarkFrom(text);
      await write(
        did,
        (owner, peer) => ports.pushRemark(owner, peer, remark),
        (before, { updatedAt }) => {
          const current = list.find(did);
          if (!current) throw new CodedError('ERR_CONTACT_NOT_FOUND');
          const remarkAt = updatedAt ?? serverTimeNow();
          // Another device may have saved a later remark in the meantime.
          const isOutdone =
            current.remarkAt !== before.remarkAt && (current.remarkAt ?? 0) > remarkAt;
          if (!isOutdone) list.put({ ...current, remark, remarkAt });
        },
      );
    },
  };
}
