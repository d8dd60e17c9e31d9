import { serverTimeNow } from '@/core/server-time';
import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { PrivacyPrefs } from '@/services/account/privacy-requests';
import { openContactRemark } from '@/services/crypto/social-crypto';
import type { RelationEdge, RemoteContact } from './contact-types';

/** Whoever may not write can do so as often as they like. */
const REFUSALS_MS = 60_000;
/** Or each message of a page would wait for an answer that doesn't come. */
const UNANSWERED_MS = 1000;

interface ContactsSyncPorts {
  contactsReady(): Promise<void>;
  contactsLoadedFor(did: Did): boolean;
  /** Rises with every change that the store has confirmed. */
  getContactWriteRevision(): number;
  sendUnsentChanges(did: Did): Promise<void>;
  withUnsentChanges(
    did: Did,
    contacts: readonly RemoteContact[],
    blocked: readonly Did[],
  ): { contacts: RemoteContact[]; blocked: Did[] };
  /** Gives the number of contacts that are gone. */
  reconcileRemoteSocial(contacts: readonly RemoteContact[], blocked: readonly Did[]): number;
  pullContacts(did: Did): Promise<{ edges: readonly RelationEdge[] }>;
  pullBlocks(did: Did): Promise<Did[]>;
  loadRemarkPdk(did: Did): Promise<Uint8Array | null>;
  /** Never fails. */
  hydratePrivacyPrefs(did: Did): Promise<void>;
  refreshPrivacyPrefs(did: Did): Promise<void>;
  privacyPrefsLoadedFor(did: Did): boolean;
  privacyPrefsOf(did: Did): Pick<PrivacyPrefs, 'whoCanMsg' | 'whoCanCall'>;
}

/** Makes the contacts on this device those that the store has. */
export function createContactsSync(ports: ContactsSyncPorts) {
  /** They end early with whoever began them, which is what they tell those who joined. */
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
      // Something was changed after the store had made its lists.
      if (ports.getContactWriteRevision() !== revision) continue;

      const lists = ports.withUnsentChanges(did, remote, blockedDids);
      const gone = ports.reconcileRemoteSocial(lists.contacts, lists.blocked);
      if (gone > 0) {
        console.log(`[restore] 联系人/屏蔽对账:本地删除 ${gone} 个(远端已无关系或屏蔽)`);
      }
      return;
    }
  }

  /** The list of blocked DIDs may be on its way already. Whoever calls while one runs joins it. */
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

  /** Another own device may have just let in whoever is about to be refused. */
  async function refreshWhoMayReach(did: Did): Promise<void> {
    await Promise.all([restoreContactsFromStore(did), ports.refreshPrivacyPrefs(did)]);
  }

  return {
    restoreContactsFromStore,
    refreshWhoMayReach,
    refreshContactsFromStore: (did: Did): Promise<void> => restoreContactsFromStore(did),

    /**
     * Before messages and calls are read, or strangers get in and contacts stay out. Fails only with the
     * list of blocked people, which is asked for until there is a connection.
     */
    async loadWhoMayWrite(did: Did, blocked: Promise<unknown>): Promise<void> {
      await ports.hydratePrivacyPrefs(did);
      if (!ports.privacyPrefsLoadedFor(did)) {
        await blocked;
        await ports.hydratePrivacyPrefs(did);
      }
      const { whoCanMsg, whoCanCall } = ports.privacyPrefsOf(did);
      if (whoCanMsg !== 'contacts' && whoCanCall !== 'contacts') return;
      // Another own device may have added somebody.
      await restoreContactsFromStore(did).catch(
        logFailure('[restore] 联系人/屏蔽恢复失败(保留本地):'),
      );
    },

    /** The same for messages, of which many may come at once. */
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

    /** What runs already may have read its lists before the change, so another one follows. */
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

/** Nothing for a remark that doesn't open: then the one that is here stays. */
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
