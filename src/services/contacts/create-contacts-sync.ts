import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { PrivacyPrefs } from '@/services/account/privacy-requests';
import { openContactRemark } from '@/services/crypto/social-crypto';
import type { RelationEdge, RemoteContact } from './contact-types';

/**
 * Before a message is refused, the contacts and privacy settings are loaded again, but not if that
 * was done less than this long ago: strangers can send any number of messages.
 */
const REFUSALS_MS = 60_000;
/**
 * Before refusing a received message, the app reloads the contacts and privacy settings. If that
 * fails, it isn't tried again for this long, so that not every such message waits for a request to
 * time out.
 */
const UNANSWERED_MS = 1000;

interface ContactsSyncPorts {
  contactsReady(): Promise<void>;
  contactsLoadedFor(did: Did): boolean;
  /**
   * Grows with every change that the store has confirmed. A list that was requested before is then
   * outdated.
   */
  getContactWriteRevision(): number;
  sendUnsentChanges(did: Did): Promise<void>;
  withUnsentChanges(
    did: Did,
    contacts: readonly RemoteContact[],
    blocked: readonly Did[],
  ): { contacts: RemoteContact[]; blocked: Did[] };
  /**
   * Replaces this device's lists of contacts and blocked people with the server's. Returns how many
   * contacts were removed.
   */
  reconcileRemoteSocial(contacts: readonly RemoteContact[], blocked: readonly Did[]): number;
  pullContacts(did: Did): Promise<{ edges: readonly RelationEdge[] }>;
  pullBlocks(did: Did): Promise<Did[]>;
  loadRemarkPdk(did: Did): Promise<Uint8Array | null>;
  /** Loads the identity's privacy settings. Never rejects. */
  hydratePrivacyPrefs(did: Did): Promise<void>;
  refreshPrivacyPrefs(did: Did): Promise<void>;
  privacyPrefsLoadedFor(did: Did): boolean;
  privacyPrefsOf(did: Did): Pick<PrivacyPrefs, 'whoCanMsg' | 'whoCanCall'>;
}

/** Replaces the contacts on this device with those in the store. */
export function createContactsSync(ports: ContactsSyncPorts) {
  /**
   * The running loads of contacts from the store, by identity. One resolves to false if it was
   * given up because its first caller no longer needed it. Callers that joined it then start a new
   * one.
   */
  const restores = createSharedRuns<boolean>();
  let asked = { did: '', until: 0, answer: Promise.resolve() };

  async function restore(
    did: Did,
    blocked: BlockedDids | undefined,
    isStillCurrent: () => Promise<boolean>,
  ): Promise<void> {
    const isCurrent = async () => (await isStillCurrent()) && ports.contactsLoadedFor(did);

    for (let known = blocked; ; known = undefined) {
      await ports.contactsReady();
      if (!(await isCurrent())) return;
      await ports.sendUnsentChanges(did);
      const revision = ports.getContactWriteRevision();
      const [{ edges }, blockedDids] = await Promise.all([
        ports.pullContacts(did),
        known ?? ports.pullBlocks(did),
      ]);
      if (!(await isCurrent())) return;
      const key = await ports.loadRemarkPdk(did).catch(() => null);
      const remote = contactsFrom(edges, key);
      if (!(await isCurrent())) return;
      // The store has confirmed a change by the user while the contacts and blocked people were
      // loading, so both lists may be outdated and are loaded again.
      if (ports.getContactWriteRevision() !== revision) continue;

      const lists = ports.withUnsentChanges(did, remote, blockedDids);
      const gone = ports.reconcileRemoteSocial(lists.contacts, lists.blocked);
      if (gone > 0) {
        console.log(`[restore] 联系人/屏蔽对账:本地删除 ${gone} 个(远端已无关系或屏蔽)`);
      }
      return;
    }
  }

  /**
   * Replaces the contacts on this device with those in the store. `blocked` is the list of blocked
   * people, or a running request for it. If a restore is already running, this call joins it.
   */
  async function restoreContactsFromStore(
    did: Did,
    blocked?: BlockedDids,
    isStillCurrent = async () => true,
  ): Promise<void> {
    const isWhole = await restores.run(did, async () => {
      await restore(did, blocked, isStillCurrent);
      return isStillCurrent();
    });
    if (isWhole || !(await isStillCurrent())) return;
    await restoreContactsFromStore(did, blocked, isStillCurrent);
  }

  /**
   * Reloads the contacts and privacy settings. Call this before refusing somebody whom another
   * device may have just allowed.
   */
  async function refreshWhoMayReach(did: Did): Promise<void> {
    await Promise.all([restoreContactsFromStore(did), ports.refreshPrivacyPrefs(did)]);
  }

  return {
    restoreContactsFromStore,
    refreshWhoMayReach,
    refreshContactsFromStore: (did: Did): Promise<void> => restoreContactsFromStore(did),

    /**
     * Loads the rules for who may write and call. Call this before processing messages and calls,
     * because strangers could get through otherwise, and contacts could be refused. If the rules
     * can't be loaded, this waits until the list of blocked people has arrived (`blocked`), because
     * there is a connection then, and tries once more. Rejects only if `blocked` does.
     */
    async loadWhoMayWrite(did: Did, blocked: Promise<unknown>): Promise<void> {
      await ports.hydratePrivacyPrefs(did);
      if (!ports.privacyPrefsLoadedFor(did)) {
        await blocked;
        await ports.hydratePrivacyPrefs(did);
      }
      const { whoCanMsg, whoCanCall } = ports.privacyPrefsOf(did);
      if (whoCanMsg !== 'contacts' && whoCanCall !== 'contacts') return;
      // Another device of this user may have added a contact.
      await restoreContactsFromStore(did).catch(
        logFailure('[restore] 联系人/屏蔽恢复失败(保留本地):'),
      );
    },

    /**
     * Reloads the contacts and privacy settings. Call this before refusing a message because its
     * sender may not write to the user. Reuses recent results, because many messages may come at
     * once.
     */
    refreshBeforeRefusal(did: Did): Promise<void> {
      if (asked.did === did && serverTimeNow() < asked.until) return asked.answer;
      const asking = { did, until: Number.POSITIVE_INFINITY, answer: refreshWhoMayReach(did) };
      const holdFor = (ms: number) => () => {
        asking.until = serverTimeNow() + ms;
      };
      asking.answer.then(holdFor(REFUSALS_MS), holdFor(UNANSWERED_MS));
      asked = asking;
      return asking.answer;
    },

    /**
     * Loads the contacts after another device has changed them. If a restore is running, it may
     * have loaded its lists before the change, so another one follows.
     */
    async refreshAfterContactChange(did: Did): Promise<void> {
      await restores.get(did)?.catch(logFailure('[restore] prior contact refresh failed:'));
      await restoreContactsFromStore(did);
    },
  };
}

type BlockedDids = readonly Did[] | Promise<readonly Did[]>;

function contactsFrom(edges: readonly RelationEdge[], key: Uint8Array | null): RemoteContact[] {
  if (!key && edges.some(({ remarkEnc }) => remarkEnc)) {
    console.warn('[restore] 有加密备注但取不到 PDK,本轮跳过备注同步(本地备注不变)');
  }
  return edges.map((edge) => ({
    did: edge.peerDid,
    state: edge.state,
    ...(key && remarkOf(edge, key)),
  }));
}

/**
 * Decrypts the name that the user has given to a contact. Returns nothing if that fails, so that
 * the local name is kept.
 */
function remarkOf(
  { peerDid, remarkEnc, updatedAt }: RelationEdge,
  key: Uint8Array,
): Pick<RemoteContact, 'remark' | 'remarkAt'> {
  if (!remarkEnc) return { remarkAt: updatedAt };
  try {
    return { remark: openContactRemark(key, remarkEnc, peerDid), remarkAt: updatedAt };
  } catch (error) {
    const which = `peer=${peerDid.slice(-8)} encLen=${remarkEnc.length}`;
    console.warn(`[restore] 备注解密失败(${which}),保留本地备注:`, messageOf(error));
    return {};
  }
}
