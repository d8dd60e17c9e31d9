import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { currentGroupKey, getGroupKey } from '@/services/groups/keys/group-keyring';
import { keysToTry } from '@/services/groups/keys/unconfirmed-keys';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { knownEpoch } from '@/services/groups/requests/known-epochs';
import { checkPrivacyMember } from '@/services/groups/requests/privacy-group-requests';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { GroupMessageDoors } from '@/services/relay/groups/keys/group-key-flows';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import { asMember, type PrivacyMember, type Step } from './as-member';
import type { PrivacyKeyRequests } from './key-requests';
import type { KeySealing } from './key-sealing';
import type { KeyUpkeep } from './key-upkeep';

/**
 * If the store doesn't answer whether the user is still in a group, a missing key doesn't cause
 * that question again for this long.
 */
const PAUSE_MS = 20_000;

type Standing = Awaited<ReturnType<typeof checkPrivacyMember>>;

interface MembershipChecksPorts
  extends Pick<GroupFlowPorts, 'account' | 'groupStore' | 'privacyGroups'>,
    Pick<GroupMessageDoors, 'readToEnd' | 'refreshGroupSubs'> {
  recoveries: KeyRecoveries;
  requests: PrivacyKeyRequests;
  sealing: Pick<KeySealing, 'forgetPublished'>;
  upkeep: Pick<KeyUpkeep, 'lookAgain'>;
}

/**
 * Whether this user is still in the group, and whether a given epoch has begun. "member": both are
 * true. "early": the user is in the group, but neither the store nor the group's owner has named
 * the epoch yet. "unknown": the store didn't answer.
 */
type Verdict = 'member' | 'removed' | 'early' | 'unknown';

/**
 * Finds out whether this user was removed from a private group, or whether the group was dissolved.
 * Nobody tells the members, so this asks the store when a key is missing, and from time to time. If
 * the store doesn't answer, the group stays.
 */
export function createMembershipChecks(ports: MembershipChecksPorts) {
  const { account, groupStore, privacyGroups, recoveries, requests, sealing, upkeep } = ports;
  const checks = createSharedRuns<Verdict | undefined>();
  const reconciles = createSharedRuns<void>();
  /**
   * The highest epoch that the store has confirmed for each group. The map's keys are this user's
   * signing keys, which differ in each group.
   */
  const confirmed = new Map<string, number>();
  const failedAt = new Map<string, number>();

  function endUpkeep(groupId: string): void {
    recoveries.clearKeyRecovery(groupId);
    sealing.forgetPublished(groupId);
  }

  /**
   * Removes the group from the user's list, but keeps its messages and keys. The store may be wrong
   * in saying that the user was removed, and without the keys an owner would lose the group.
   */
  function drop(groupId: string, reason: string): void {
    groupStore.removeMyGroup(groupId);
    endUpkeep(groupId);
    console.warn(`[privacy] ${reason} group=${groupId.slice(0, 8)}`);
  }

  async function ask(member: PrivacyMember, keyEpoch: number, step: Step): Promise<Verdict> {
    const { groupId, identity, signPub } = member;
    if (keyEpoch <= (confirmed.get(signPub) ?? -1)) return 'member';
    const last = failedAt.get(signPub) ?? Number.NEGATIVE_INFINITY;
    if (serverTimeNow() - last < PAUSE_MS) return 'unknown';

    const standing = await step(
      checkPrivacyMember(groupId, identity.sign.publicKey).catch(
        logFailure('[privacy] membership check failed:'),
      ),
    );
    if (!standing) {
      failedAt.set(signPub, serverTimeNow());
      return 'unknown';
    }
    if (isGone(standing)) {
      drop(groupId, '本机已被移出隐私群');
      ports.refreshGroupSubs();
      return 'removed';
    }
    confirmed.set(signPub, standing.keyEpoch);
    return keyEpoch <= knownEpoch(groupId) ? 'member' : 'early';
  }

  const checkRemoval = (groupId: string, keyEpoch: number): Promise<Verdict | undefined> =>
    checks.run(`${groupId}:${keyEpoch}`, () =>
      asMember(ports, groupId, (member, step) => ask(member, keyEpoch, step)),
    );

  /**
   * If the group's owner has dissolved it, removes it from the user's list of groups and returns
   * true.
   */
  async function dropIfDissolved(_: DeviceSession, groupId: string): Promise<boolean> {
    const isDissolved = await privacyGroups.refreshPrivacyGroupState(groupId);
    if (isDissolved) endUpkeep(groupId);
    return isDissolved;
  }

  /**
   * Runs a task for each private group. Then stops listening to groups that the task has removed.
   */
  async function forEachGroup(
    check: (session: DeviceSession, groupId: string) => Promise<unknown>,
  ): Promise<void> {
    const session = account.session();
    if (!session) return;
    for (const groupId of groupStore.getMyGroupIds()) {
      if (!(await getGk(session.did, groupId))) continue;
      if (!account.sameAccount(session)) return;
      await check(session, groupId);
      if (!account.sameAccount(session)) return;
    }
    ports.refreshGroupSubs();
  }

  async function reconcile(session: DeviceSession, groupId: string): Promise<void> {
    if (await dropIfDissolved(session, groupId)) return;
    await asMember(ports, groupId, async ({ identity, isOwner }, step) => {
      if (isOwner) return;
      const standing = await step(
        checkPrivacyMember(groupId, identity.sign.publicKey).catch(() => null),
      );
      if (!standing || !isGone(standing)) return;
      await step(ports.readToEnd(groupId));
      drop(groupId, '对账:本机已不在隐私群');
    });
  }

  const once = (what: string, check: Parameters<typeof forEachGroup>[0]): Promise<void> => {
    const session = account.session();
    const name = `${what}/${session?.did}/${session?.deviceId}`;
    return reconciles.run(name, () => forEachGroup(check));
  };

  return {
    checkRemoval,
    sweepDissolvedPrivacyGroups: (): Promise<void> => once('dissolved', dropIfDissolved),
    reconcilePrivacyMembership: (): Promise<void> => once('member', reconcile),

    async noteMissingPrivacyKey(groupId: string, keyEpoch: number): Promise<boolean> {
      const did = account.session()?.did;
      if (!did) return false;
      const current = await currentGroupKey(did, groupId);
      const isNew = !current || keyEpoch > current.keyEpoch;
      const verdict = isNew ? await checkRemoval(groupId, keyEpoch) : 'member';
      if (verdict !== 'member' && verdict !== 'unknown') return false;
      // The user can't write to a group that is marked as lacking its key. Anybody can send a
      // message that names a newer key, so the group is only marked if the store or the group's
      // owner has named that key too, and if it hasn't arrived while the store was asked.
      if (isNew && verdict === 'member' && !(await getGroupKey(did, groupId, keyEpoch))) {
        groupStore.setGroupRecovering(groupId, true);
        upkeep.lookAgain(groupId);
      }
      const countKeys = async () => (await keysToTry(did, groupId, keyEpoch)).length;
      const known = await countKeys();
      void requests.askForTexts(groupId, async () => (await countKeys()) === known);
      return true;
    },

    forgetChecks(): void {
      checks.forgetAll();
      reconciles.forgetAll();
      confirmed.clear();
      failedAt.clear();
    },
  };
}

/**
 * Whether the member was removed. A store that doesn't know the group may not be the group's store,
 * or may have lost its records, so its answer doesn't count.
 */
export const isGone = ({ exists, status, keyEpoch }: Standing): boolean =>
  exists ? status !== 'active' : keyEpoch > 0;
