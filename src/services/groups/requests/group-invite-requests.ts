import type { Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { receivedInteger, receivedText } from '@/lib/received-values';
import { hexToB64 } from '@/services/store/bytes';
import { postSignedRead, postStore, requireSession } from '@/services/store/signed-request';
import { didFrom, wireDid } from '@/services/store/wire-did';
import { groupCanon } from './group-canon';
import type { GroupMembership, InviteExpiryState, JoinApplication } from './group-types';
import { groupBase, proofNow, toMembership, type WireMembership } from './group-wire';
import {
  assertInviteExpirySession,
  inviteExpiryCanon,
  inviteExpiryRevision,
  MAX_INVITE_VERSION,
  parseInviteExpiryState,
} from './invite-expiry';

// Requests about invites to normal groups, and applications to join them. A group's first invite is
// version 1, and each new one gets a higher version.

/**
 * Creates or replaces the group's invite. Fails if `owner` is given and another identity has signed
 * in meanwhile.
 */
export async function putInviteToken(
  groupId: string,
  ver: number,
  expiry = 0,
  owner?: Did,
): Promise<{ ok: true }> {
  const session = await requireSession();
  if (owner !== undefined) assertInviteExpirySession(session, owner);
  await postStore('group.invitePut', await groupBase(groupId), '/v1/groups/invite/put', {
    token: { groupId: hexToB64(groupId), ver, ...(expiry > 0 && { expiry: `${expiry}` }) },
    ...proofNow(session, (time) => groupCanon.invitePut(groupId, ver, time)),
  });
  return { ok: true };
}

export async function getInviteToken(
  groupId: string,
  ver: number,
): Promise<{ ver: number; valid: boolean; expiry?: number }> {
  const session = await requireSession();
  const { token, valid } = await postSignedRead<{
    token: { ver?: number; expiry?: string };
    valid: boolean;
  }>('group.inviteGet', await groupBase(groupId), '/v1/groups/invite/get', () => ({
    groupId: hexToB64(groupId),
    ver,
    ...proofNow(session, (time) => groupCanon.inviteGet(groupId, ver, time)),
  }));
  const { ver: current = 0, expiry } = token ?? {};
  return { ver: Number(current), valid: valid === true, ...(expiry && { expiry: Number(expiry) }) };
}

export async function getInviteExpiry(groupId: string, owner: Did): Promise<InviteExpiryState> {
  const operation = 'group.inviteExpiryGet';
  const session = await requireSession();
  assertInviteExpirySession(session, owner);
  const { state } = await postSignedRead<{ state: unknown }>(
    operation,
    await groupBase(groupId),
    '/v1/groups/invite/expiry/get',
    () => ({
      groupId: hexToB64(groupId),
      ...proofNow(session, (time) => inviteExpiryCanon.get(groupId, time)),
    }),
  );
  return parseInviteExpiryState(state, operation);
}

/**
 * Changes the time at which the invite expires. The request names the invite's version and the
 * revision of its expiry that the owner saw, so that it can't overwrite a newer change. It isn't
 * repeated after a failure.
 */
export async function updateInviteExpiry(
  groupId: string,
  expectedVer: number,
  expectedRevision: string,
  expiry: number,
  owner: Did,
): Promise<InviteExpiryState> {
  const operation = 'group.inviteExpiryUpdate';
  const session = await requireSession();
  assertInviteExpirySession(session, owner);
  const revision = inviteExpiryRevision(expectedRevision);
  const form = (time: number) =>
    inviteExpiryCanon.update(groupId, expectedVer, revision, expiry, time);
  const { state } = await postStore<{ state: unknown }>(
    operation,
    await groupBase(groupId),
    '/v1/groups/invite/expiry/update',
    {
      groupId: hexToB64(groupId),
      expectedVer,
      expectedRevision: revision,
      expiry: `${expiry}`,
      ...proofNow(session, form),
    },
    false,
  );
  return parseInviteExpiryState(state, operation);
}

export async function joinGroup(groupId: string, ver: number): Promise<GroupMembership> {
  const session = await requireSession();
  const { membership } = await postStore<{ membership?: WireMembership }>(
    'group.join',
    await groupBase(groupId),
    '/v1/groups/join',
    {
      groupId: hexToB64(groupId),
      inviteToken: { groupId: hexToB64(groupId), ver },
      ...proofNow(session, (time) => groupCanon.join(groupId, session.did, ver, time)),
    },
  );
  return toMembership(groupId, session.did, membership ?? {});
}

export async function submitJoinApplication(
  groupId: string,
  inviteVer: number,
  memo?: string,
): Promise<{ ok: true }> {
  if (!Number.isInteger(inviteVer) || inviteVer < 1 || inviteVer > MAX_INVITE_VERSION) {
    throw new CodedError('ERR_INVITE_INVALID');
  }
  const session = await requireSession();
  await postStore('group.apply', await groupBase(groupId), '/v1/groups/apply', {
    application: {
      groupId: hexToB64(groupId),
      applicantDid: wireDid(session.did),
      source: 'invite',
      ...(memo && { memo }),
    },
    inviteVer,
    ...proofNow(session, (time) => groupCanon.apply(groupId, session.did, inviteVer, time)),
  });
  return { ok: true };
}

interface WireApplication {
  applicantDid?: string;
  memo?: string;
  source?: string;
  appliedAt?: string;
  status?: string;
}

/** The applications that the owner hasn't answered yet. */
export async function listJoinApplications(groupId: string): Promise<JoinApplication[]> {
  const session = await requireSession();
  const { applications = [] } = await postSignedRead<{ applications: WireApplication[] }>(
    'group.applyList',
    await groupBase(groupId),
    '/v1/groups/apply/list',
    () => ({
      groupId: hexToB64(groupId),
      ...proofNow(session, (time) => groupCanon.applyList(groupId, time)),
    }),
  );
  return applications
    .filter(({ status = '' }) => !/APPROV|REJECT|RESOLV/i.test(status))
    .flatMap((application) => {
      const applicantDid = didFrom(application.applicantDid);
      return applicantDid
        ? {
            groupId,
            applicantDid,
            memo: receivedText(application.memo),
            source: application.source || undefined,
            appliedAt: receivedInteger(application.appliedAt, { least: 1 }),
          }
        : [];
    });
}

export async function resolveJoinApplication(
  groupId: string,
  applicant: Did,
  approve: boolean,
): Promise<{ ok: true }> {
  const session = await requireSession();
  await postStore('group.applyResolve', await groupBase(groupId), '/v1/groups/apply/resolve', {
    groupId: hexToB64(groupId),
    applicantDid: wireDid(applicant),
    approve,
    ...proofNow(session, (time) => groupCanon.applyResolve(groupId, applicant, approve, time)),
  });
  return { ok: true };
}
