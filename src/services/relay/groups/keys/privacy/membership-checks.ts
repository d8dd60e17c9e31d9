import { serverTimeNow } from '@/core/server-time';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { currentGroupKey, getGroupKey } from '@/services/groups/keys/group-keyring';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import type { MemberStatus } from '@/services/groups/requests/group-types';
import { checkPrivacyMember } from '@/services/groups/requests/privacy-group-requests';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import { asMember, type PrivacyMember, type Step } from './as-member';
import type { PrivacyKeyRequests } from './key-requests';
import type { KeySealing } from './key-sealing';
import type { KeyUpkeep } from './key-upkeep';

/** A store that has failed is left alone for so long. */
const PAUSE_MS = 20_000;

interface MembershipChecksPorts
  extends Pick<GroupFlowPorts, 'account' | 'groupStore' | 'privacyGroups'> {
  recoveries: KeyRecoveries;
  requests: PrivacyKeyRequests;
  sealing: Pick<KeySealing, 'forgetPublished'>;
  upkeep: Pick<KeyUpkeep, 'lookAgain'>;
  readToEnd(groupId: string): Promise<void>;
  refreshGroupSubs(): void;
}

interface Standing {
  exists: boolean;
  status: MemberStatus;
  /** 0: the store doesn't even know the group. */
  keyEpoch: number;
}

/** "member": the epoch is real. "early": the store hasn't begun it. "unknown": nobody could be asked. */
type Verdict = 'member' | 'removed' | 'early' | 'unknown';

/**
 * Nobody tells a member of a private group that they were removed, or that there is no group any more.
 * So this asks the store: when a key is missing, and from time to time. Only a clear answer takes a
 * group from the device.
 */
export function createMembershipChecks(ports: MembershipChecksPorts) {
  const { account, groupStore, privacyGroups, recoveries, requests, sealing, upkeep } = ports;
  const checks = createSharedRuns<Verdict | undefined>();
  const reconciles = createSharedRuns<void>();
  /** The highest epoch that the store has confirmed, by member. */
  const confirmed = new Map<string, number>();
  const failedAt = new Map<string, number>();

  function endUpkeep(groupId: string): void {
    recoveries.clearKeyRecovery(groupId);
    sealing.forgetPublished(groupId);
  }

  /** Keeps messages and keys: the store may be wrong, and nothing else makes an owner the owner. */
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
    return keyEpoch <= standing.keyEpoch ? 'member' : 'early';
  }

  const checkRemoval = (groupId: string, keyEpoch: number): Promise<Verdict | undefined> =>
    checks.run(`${groupId}:${keyEpoch}`, () =>
      asMember(ports, groupId, (member, step) => ask(member, keyEpoch, step)),
    );

  /** Whether it was. That a group isn't in memory says nothing: another identity may have signed in. */
  async function dropIfDissolved(_: DeviceSession, groupId: string): Promise<boolean> {
    const isDissolved = await privacyGroups.refreshPrivacyGroupState(groupId);
    if (isDissolved) endUpkeep(groupId);
    return isDissolved;
  }

  /** Calls for each private group, and then follows what is left of them. */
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
      // Anybody can publish on the topic, and the mark keeps people from writing. The key may have come
      // while the store was asked.
      if (isNew && verdict === 'member' && !(await getGroupKey(did, groupId, keyEpoch))) {
        groupStore.setGroupRecovering(groupId, true);
        upkeep.lookAgain(groupId);
      }
      requests.maybeSendPrivacyKeyReq(groupId);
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

/** Another store, or one that has lost its records, says nothing about the member. */
export const isGone = ({ exists, status, keyEpoch }: Standing): boolean =>
  exists ? status !== 'active' : keyEpoch > 0;
