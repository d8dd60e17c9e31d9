import { serverTimeNow } from '@/core/server-clock';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { growingPause } from '@/lib/wait';
import { pauseAfterFailure } from '@/services/runtime/watch-return';
import { type ContactList, contactIndex } from './contact-list';
import type { Contact, RemoteContact } from './contact-types';
import type { Outbox } from './outbox';

/**
 * The pauses before the list of blocked people is requested again. No messages and calls are
 * accepted meanwhile, so they stay short for a minute: a call rings that long.
 */
const RETRY_MS = 3000;
const SHORT_PAUSES = 20;
const LONGEST_RETRY_MS = 20_000;

interface ReconcilePorts {
  pullBlocks(owner: Did): Promise<Did[]>;
  outboxOf(owner: Did): Outbox;
  /**
   * Grows with every change that the store has confirmed. A list of contacts or blocked people that
   * was requested before such a change is outdated.
   */
  writeRevision(): number;
  /** Makes `writeRevision` grow. */
  onConfirmed(): void;
  /**
   * Loads the nicknames, usernames and pictures of new contacts, because the store's lists don't
   * contain them.
   */
  nameNewContacts(isNew: (contact: Contact) => boolean): void;
}

/** Updates the contacts on this device from the servers' lists of contacts and blocked people. */
export function createContactsReconcile(list: ContactList, ports: ReconcilePorts) {
  const refreshes = createSharedRuns<Did[]>();
  let awaitedFor: Did | null = null;
  /** The `generation` of this device's contacts when the blocked people were last loaded. */
  let freshGeneration: number | undefined;

  function change(next: readonly Contact[]): void {
    const before = contactIndex(list.get());
    list.change(next);
    ports.nameNewContacts(({ did }) => !before.has(didHex(did)));
  }

  /** Replaces the list of contacts. Returns how many were removed. */
  function replace(next: readonly Contact[]): number {
    const kept = contactIndex(next);
    const gone = list.get().filter(({ did }) => !kept.has(didHex(did)));
    change(next);
    return gone.length;
  }

  function reconcileRemoteSocial(remote: readonly RemoteContact[], blocked: readonly Did[]) {
    const strangers = new Set(blocked);
    const contacts = remote.map((each): Contact => {
      const local = list.find(each.did);
      const merged = mergeRemoteContact({ ...each, state: 'single' }, local);
      const isBlocked = strangers.delete(each.did);
      return keepIfSame(local, isBlocked ? asBlocked(merged, 'single') : asSingle(merged));
    });
    const others = [...strangers].map((did) => {
      const local = list.find(did);
      return keepIfSame(local, asBlocked(local ?? newContact(did), 'stranger'));
    });
    return replace([...contacts, ...others]);
  }

  function reconcileRemoteBlocks(blocked: readonly Did[]): number {
    const left = new Set(blocked);
    const before = list.get();
    const known = before.flatMap((contact) => {
      const isBlocked = contact.state === 'blocked';
      if (left.delete(contact.did)) {
        return isBlocked ? contact : asBlocked(contact, 'single');
      }
      if (!isBlocked) return contact;
      return contact.prevState === 'single' ? asSingle(contact) : [];
    });
    const added = [...left].map((did) => asBlocked(newContact(did), 'stranger'));
    change([...known, ...added]);

    const same = new Set(known);
    return before.filter((contact) => !same.has(contact)).length + added.length;
  }

  async function refresh(did: Did): Promise<Did[]> {
    await list.loaded();
    if (!list.isLoadedFor(did)) throw new Error('当前身份的本地联系人尚未加载');

    for (;;) {
      await ports.outboxOf(did).flush();
      const revision = ports.writeRevision();
      const pulled = await ports.pullBlocks(did);
      if (!list.isLoadedFor(did)) throw new Error('拉取屏蔽名单期间身份已切换');
      // The store has confirmed a change by the user while the list of blocked people was loading,
      // so the list may be outdated and is loaded again.
      if (ports.writeRevision() !== revision) continue;

      const blocked = ports.outboxOf(did).withUnsentBlocks(pulled);
      reconcileRemoteBlocks(blocked);
      return blocked;
    }
  }

  const refreshOnce = (did: Did) => refreshes.run(did, () => refresh(did));

  return {
    reconcileRemoteSocial,
    /**
     * Replaces this device's list of blocked people with the server's. Returns how many contacts
     * have changed.
     */
    reconcileRemoteBlocks,

    importContacts(remote: readonly RemoteContact[]): void {
      const merged = new Map(contactIndex(list.get()));
      for (const each of remote) {
        const body = didHex(each.did);
        const contact = mergeRemoteContact(each, merged.get(body));
        merged.delete(body);
        merged.set(body, contact);
      }
      if (remote.length > 0) list.change([...merged.values()]);
    },

    /** Removes all contacts that aren't in `keep`. */
    reconcileRemovedContacts(keep: readonly Did[]): number {
      const kept = new Set(keep.map(didHex));
      return replace(list.get().filter(({ did }) => kept.has(didHex(did))));
    },

    /**
     * Loads the list of blocked people after another device has changed it. Lists that are already
     * being loaded may be from before the change, so they are loaded once more.
     */
    refreshBlocksFromStore(did: Did): Promise<Did[]> {
      ports.onConfirmed();
      return refreshOnce(did);
    },

    /**
     * Loads the list of blocked people, then calls `onFresh`. Tries until that succeeds, and
     * rejects only if the identity is no longer signed in. No messages may be accepted before,
     * because their senders could be blocked.
     */
    async waitForFreshBlocks(did: Did, onFresh?: () => unknown): Promise<Did[]> {
      // A known list stays valid while it is loaded again. Messages that are just being added to
      // their chats would be refused for good otherwise.
      if (freshGeneration !== list.generation()) awaitedFor = did;
      for (let failures = 0; ; failures += 1) {
        if (!list.isLoadedFor(did)) await list.loaded();
        if (!list.isLoadedFor(did)) throw new Error('屏蔽名单同步已因身份切换而取消');
        try {
          const blocked = await refreshOnce(did);
          if (awaitedFor === did) awaitedFor = null;
          freshGeneration = list.generation();
          await onFresh?.();
          return blocked;
        } catch (error) {
          if (!list.isLoadedFor(did)) throw error;
          logFailure('[contacts] 冷启动屏蔽名单同步失败，稍后重试:')(error);
          const growths = Math.max(failures - SHORT_PAUSES, 0);
          await pauseAfterFailure(growingPause(growths, RETRY_MS, LONGEST_RETRY_MS));
        }
      }
    },

    /** Whether it is known whom the identity has blocked. It isn't while its contacts are read. */
    isBlockListReadyForAccount: (did: Did): boolean => awaitedFor !== did && list.isLoadedFor(did),
  };
}

/**
 * Merges a contact from the store with the local one. Names and pictures that the store doesn't
 * send keep their local values. A later remark from the store replaces the local one, or removes it
 * if the user has deleted it. If only the store has a remark, it is taken whatever its time,
 * because an earlier answer of the store may have left it out by mistake.
 */
export function mergeRemoteContact(remote: RemoteContact, local: Contact | undefined): Contact {
  const base = local ?? newContact(remote.did);
  const isMissing = !base.remark && !!remote.remark;
  const isNewer = isMissing || (remote.remarkAt ?? 0) > (base.remarkAt ?? 0);
  return {
    ...base,
    state: remote.state ?? base.state,
    nickname: remote.nickname ?? base.nickname,
    username: remote.username ?? base.username,
    avatarRef: remote.avatarRef ?? base.avatarRef,
    remark: isNewer ? remote.remark || undefined : base.remark,
    remarkAt: isNewer ? remote.remarkAt : base.remarkAt,
  };
}

const newContact = (did: Did): Contact => ({ did, state: 'single', addedAt: serverTimeNow() });

const asSingle = (contact: Contact): Contact => ({
  ...contact,
  state: 'single',
  prevState: undefined,
});

const asBlocked = (contact: Contact, prevState: 'single' | 'stranger'): Contact => ({
  ...contact,
  state: 'blocked',
  prevState,
});

/**
 * Returns the local object if the store's contact is the same, so that lists needn't draw it again.
 */
function keepIfSame(local: Contact | undefined, next: Contact): Contact {
  const isSame = local && COMPARED.every((field) => local[field] === next[field]);
  return isSame ? local : next;
}

const COMPARED = [
  'state',
  'prevState',
  'remark',
  'remarkAt',
  'nickname',
  'username',
  'avatarRef',
] as const;
