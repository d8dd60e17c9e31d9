import { bytesToHex } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import type { GroupIdentity } from '@/services/crypto';
import type { createGroupInviteState } from '@/services/groups/normal/group-invite-state';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { parsePrivacyInvite } from '@/services/groups/privacy/privacy-invite-link';
import { readPrivacyInviteLink } from '@/services/groups/privacy/privacy-invite-store';
import type * as normalRequests from '@/services/groups/requests/group-invite-requests';
import type { InviteExpiryState } from '@/services/groups/requests/group-types';
import { assertInviteExpirySession } from '@/services/groups/requests/invite-expiry';
import {
  getPrivacyInviteExpiry,
  updatePrivacyInviteExpiry,
} from '@/services/groups/requests/privacy-invite-requests';
import type { requireSession } from '@/services/store/signed-request';
import { groupInviteError } from './invite-errors';

/** The invite whose expiry the user changes. */
export interface InviteExpiryTarget {
  selfDid: Did;
  groupId: string;
  ver: number;
  isPrivate: boolean;
}

interface InviteExpirySaverPorts {
  normal: Pick<typeof normalRequests, 'getInviteExpiry' | 'updateInviteExpiry'>;
  /** When each group's invite expires, as the screens show it. */
  shown: Pick<
    ReturnType<typeof createGroupInviteState>,
    'getGroupInviteExpiry' | 'setGroupInviteExpiry' | 'clearGroupInviteExpiry'
  >;
  requireSession: typeof requireSession;
}

interface Save {
  expiry: number;
  expectedRevision?: string;
  resolve(saved: InviteExpiryState | undefined): void;
  reject(error: unknown): void;
}

interface SaveQueue {
  target: InviteExpiryTarget;
  /** The next expiry to write. A newer choice replaces it. */
  waiting?: Save;
  isReconciling: boolean;
  done?: Promise<void>;
}

function takeWaiting(queue: SaveQueue): Save | undefined {
  const save = queue.waiting;
  queue.waiting = undefined;
  return save;
}

/**
 * Saves new expiry times of invites on the server. Each invite has a queue while something is being
 * written:
 *
 *     idle -- save --> writing -- ok, nothing waits --> idle
 *                      writing -- ok, another waits --> writing that one
 *                      writing -- failed -----> reconciling: reads what the store holds --> idle
 *
 * A save that comes during a write replaces the one that waits. A save that comes while the queue
 * reconciles is refused, because the state that it would change isn't known yet.
 */
export function createInviteExpirySaver(ports: InviteExpirySaverPorts) {
  const { normal, shown } = ports;
  const queues = new Map<string, SaveQueue>();

  const checkIdentity = async (did: Did): Promise<void> =>
    assertInviteExpirySession(await ports.requireSession(), did);

  async function ownerOf({ selfDid, groupId }: InviteExpiryTarget): Promise<GroupIdentity> {
    const owner = await getGk(selfDid, groupId);
    if (!owner) throw groupInviteError('MISSING_PRIVACY_KEY');
    await checkIdentity(selfDid);
    return owner;
  }

  async function readPrivate(target: InviteExpiryTarget): Promise<InviteExpiryState> {
    const { selfDid, groupId } = target;
    const owner = await ownerOf(target);
    const state = await getPrivacyInviteExpiry(groupId, owner);
    if (state.originalExpiry !== undefined || state.ver <= 0) return state;
    const key = bytesToHex(owner.sign.publicKey);
    const link = await readPrivacyInviteLink(selfDid, groupId, state.ver, key);
    const issued = parsePrivacyInvite(link)?.expiry;
    return issued === undefined ? state : { ...state, originalExpiry: issued };
  }

  /**
   * Asks the store for the group's invite and its expiry. The result may be a newer version than
   * `target`.
   */
  async function refreshGroupInviteExpiry(target: InviteExpiryTarget): Promise<InviteExpiryState> {
    const { selfDid, groupId, isPrivate } = target;
    await checkIdentity(selfDid);
    const state = isPrivate
      ? await readPrivate(target)
      : await normal.getInviteExpiry(groupId, selfDid);
    shown.setGroupInviteExpiry(selfDid, groupId, state);
    return state;
  }

  async function write(target: InviteExpiryTarget, save: Save): Promise<InviteExpiryState> {
    const { selfDid, groupId, ver, isPrivate } = target;
    const { expiry, expectedRevision } = save;
    await checkIdentity(selfDid);
    const { revision, ...base } =
      shown.getGroupInviteExpiry(selfDid, groupId, ver) ?? (await refreshGroupInviteExpiry(target));
    if (base.ver !== ver) throw groupInviteError('ERR_INVITE_VERSION_CHANGED');
    if (expectedRevision !== undefined && BigInt(expectedRevision) !== BigInt(revision)) {
      throw groupInviteError('ERR_INVITE_CONFLICT');
    }

    const saved = isPrivate
      ? await updatePrivacyInviteExpiry(groupId, ver, revision, expiry, await ownerOf(target))
      : await normal.updateInviteExpiry(groupId, ver, revision, expiry, selfDid);
    if (!saved.found || saved.ver !== ver || BigInt(saved.revision) <= BigInt(revision)) {
      throw groupInviteError('ERR_INVALID_SAVED_EXPIRY');
    }
    shown.setGroupInviteExpiry(selfDid, groupId, saved);
    return saved;
  }

  /**
   * After a failed save, reads the invite's expiry from the server, which may have saved the new
   * one all the same.
   */
  async function reconcile({ selfDid, groupId, ver, ...rest }: InviteExpiryTarget, error: unknown) {
    const { code, status } = Object(error);
    const details = { groupId, ver, code, status, message: messageOf(error) };
    console.warn('[group-invite-expiry] 保存失败，重新核对', details);
    shown.clearGroupInviteExpiry(selfDid, groupId, ver);
    await refreshGroupInviteExpiry({ selfDid, groupId, ver, ...rest }).catch(
      logFailure('[group-invite-expiry] 重新读取失败', { groupId }),
    );
  }

  async function drain(queue: SaveQueue, onEnd: () => void): Promise<void> {
    for (let save = takeWaiting(queue); save; save = takeWaiting(queue)) {
      try {
        save.resolve(await write(queue.target, save));
      } catch (error) {
        queue.isReconciling = true;
        takeWaiting(queue)?.reject(error);
        await reconcile(queue.target, error);
        save.reject(error);
      }
    }
    // `onEnd` removes the queue. It is called before any other code can run, because a save that is
    // added to the queue now would never be written.
    onEnd();
  }

  return {
    refreshGroupInviteExpiry,

    /** An expiry of 0 means never. Resolves to undefined if a newer choice replaced this one. */
    async saveGroupInviteExpiry(
      target: InviteExpiryTarget,
      expiry: number,
      expectedRevision?: string,
    ): Promise<InviteExpiryState | undefined> {
      const { groupId, ver, isPrivate, selfDid } = target;
      const isSound = Number.isInteger(ver) && ver > 0 && Number.isSafeInteger(expiry);
      if (!groupId || !isSound || expiry < 0) throw groupInviteError('ERR_INVALID_INVITE_EXPIRY');
      const key = [selfDid, groupId, ver, isPrivate].join('|');

      return new Promise((resolve, reject) => {
        const save = { expiry, expectedRevision, resolve, reject };
        const busy = queues.get(key);
        if (busy?.isReconciling) return reject(groupInviteError('ERR_INVITE_REFRESHING'));
        if (busy) {
          busy.waiting?.resolve(undefined);
          busy.waiting = save;
          return;
        }
        const queue: SaveQueue = { target, waiting: save, isReconciling: false };
        queues.set(key, queue);
        queue.done = drain(queue, () => queues.delete(key));
      });
    },

    /** Resolves once no write for the group's invites is running. */
    async waitForGroupInviteExpiry(selfDid: Did, groupId: string): Promise<void> {
      const busy = () =>
        [...queues.values()].filter(
          ({ target }) => target.selfDid === selfDid && target.groupId === groupId,
        );
      while (busy().length > 0) await Promise.all(busy().map(({ done }) => done));
    },
  };
}
