import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { CodedError, logFailure, messageOf } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { pause } from '@/lib/wait';
import type { PrivacyPrefs } from '@/services/account/privacy-requests';
import { openContactRemark } from '@/services/crypto/social-crypto';
import type * as ContactStore from '@/state/contacts';
import type * as PrivacyStore from '@/state/privacy-prefs';
import type { RelationEdge, RemoteContact } from './contact-types';

/**
 * Before a message is refused, the contacts and privacy settings are loaded again, but not more often
 * than this, because strangers can send any number of messages. A message that comes too soon waits.
 */
const REST_MS = 10_000;
/**
 * For this long, an attempt to load the contacts and privacy settings also counts for the next
 * messages, because many may come at once.
 */
const SHARED_MS = 1000;

interface ContactsSyncPorts
  extends Pick<
      typeof ContactStore,
      | 'contactsReady'
      | 'contactsLoadedFor'
      | 'isBlockListReadyForAccount'
      | 'getContactWriteRevision'
      | 'sendUnsentChanges'
      | 'withUnsentChanges'
      | 'reconcileRemoteSocial'
    >,
    Pick<
      typeof PrivacyStore,
      'hydratePrivacyPrefs' | 'refreshPrivacyPrefs' | 'privacyPrefsLoadedFor'
    > {
  pullContacts(did: Did): Promise<{ edges: readonly RelationEdge[] }>;
  pullBlocks(did: Did): Promise<Did[]>;
  loadRemarkPdk(did: Did): Promise<Uint8Array | null>;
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
  /**
   * The last attempt to load who may write: when it began, or 0 if it has failed, and until when it
   * is shared.
   */
  let asked = { did: '', since: 0, until: 0, answer: Promise.resolve() };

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

  async function refreshWhoMayReach(did: Did): Promise<void> {
    await Promise.all([restoreContactsFromStore(did), ports.refreshPrivacyPrefs(did)]);
  }

  return {
    restoreContactsFromStore,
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
     * Makes sure that the contacts and privacy settings are newer than a message. Call this before
     * refusing it because its sender may not write to the user: another device may have allowed
     * them. `storedAt` is when the store got the message, if it didn't come live. If the lists can't
     * be loaded now, this rejects with a code that lets the journal keep the message for later.
     */
    refreshBeforeRefusal(did: Did, storedAt = Number.POSITIVE_INFINITY): Promise<void> {
      // The user may have signed in again or switched identities meanwhile. The message then has to
      // wait. It would otherwise be refused by mistake, or added to another identity's chats.
      const checkKnown = () => {
        if (ports.isBlockListReadyForAccount(did)) return;
        throw new CodedError('ERR_NETWORK', 'blocked people not loaded yet');
      };
      const now = serverTimeNow();
      const last = asked.did === did ? asked : undefined;
      if (last && (now < last.until || storedAt < last.since)) return last.answer.then(checkKnown);

      // The clock may have been set back meanwhile, so the rest has a limit.
      const restMs = Math.min(Math.max((last?.since ?? 0) + REST_MS - now, 0), REST_MS);
      const since = now + restMs;
      const answer = pause(restMs)
        .then(() => refreshWhoMayReach(did))
        .catch((error) => {
          throw new CodedError('ERR_NETWORK', `contacts not loaded: ${messageOf(error)}`);
        });
      const asking = { did, since, until: Number.POSITIVE_INFINITY, answer };
      const end = (since: number) => () => {
        Object.assign(asking, { since, until: serverTimeNow() + SHARED_MS });
      };
      answer.then(end(since), end(0));
      asked = asking;
      return answer.then(checkKnown);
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
