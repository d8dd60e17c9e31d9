import { bytesToHex } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-time';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { GroupIdentity } from '@/services/crypto';
import type { createGroupInviteState } from '@/services/groups/normal/group-invite-state';
import type * as normalGroups from '@/services/groups/normal/normal-group-service';
import { buildPrivacyInviteLink } from '@/services/groups/privacy/create-privacy-group-service';
import { parsePrivacyInvite } from '@/services/groups/privacy/privacy-invite-link';
import type * as privacyLinks from '@/services/groups/privacy/privacy-invite-store';
import type * as normalRequests from '@/services/groups/requests/group-invite-requests';
import type { getGroup } from '@/services/groups/requests/group-requests';
import type { GroupRecord } from '@/services/groups/requests/group-types';
import { assertInviteExpirySession } from '@/services/groups/requests/invite-expiry';
import type { getPrivacyGroup } from '@/services/groups/requests/privacy-group-requests';
import type * as privacyRequests from '@/services/groups/requests/privacy-invite-requests';
import type { requireSession } from '@/services/store/signed-request';
import { groupInviteError } from './invite-errors';

export interface GroupInviteRequest {
  groupId: string;
  selfDid: Did;
  isPrivate: boolean;
  /** Stands in the link of a private group. */
  name: string;
}

export interface LoadedGroupInvite {
  /** 0: the group has none. */
  ver: number;
  isOwner: boolean;
  /** Nobody can join by it any more. */
  isInvalid: boolean;
  /** 0: never. Missing when nobody knows. */
  expiry?: number;
  /** Empty when there is none to show. */
  link: string;
}

interface GroupInviteLoaderPorts {
  groups: Pick<typeof normalGroups, 'ensureInvite' | 'regenerateInvite'>;
  normal: Pick<typeof normalRequests, 'getInviteExpiry' | 'getInviteToken'>;
  privacy: Pick<typeof privacyRequests, 'getPrivacyInviteExpiry' | 'rotatePrivacyInvite'>;
  getGroup: typeof getGroup;
  getPrivacyGroup: typeof getPrivacyGroup;
  getGk(did: Did, groupId: string): Promise<GroupIdentity | null>;
  links: Pick<
    typeof privacyLinks,
    'capturePrivacyInviteLinkWrite' | 'readPrivacyInviteLink' | 'savePrivacyInviteLink'
  >;
  shown: Pick<ReturnType<typeof createGroupInviteState>, 'setGroupInviteExpiry'>;
  waitForGroupInviteExpiry(did: Did, groupId: string): Promise<void>;
  requireSession: typeof requireSession;
}

/** What a private group's owner writes and signs with, and the name under which links are kept. */
interface PrivateOwner {
  owner: GroupIdentity;
  ownerAnon: string;
  inviteVer: number;
}

/**
 * Finds the invite of a group, and gives it a new version, after which nobody can use the old one.
 *
 * A normal group's invite is a number at the store, which its owner's first look makes. That of a
 * private group is a link that its owner has signed and keeps on their phone. Where it is missing, as
 * on a new phone, it is signed again just as the store says that it was issued.
 */
export function createGroupInviteLoader(ports: GroupInviteLoaderPorts) {
  const { groups, normal, privacy, links, shown } = ports;

  async function readOpenGroup(groupId: string, signal: AbortSignal): Promise<GroupRecord> {
    const group = await unless(signal, ports.getGroup(groupId, { foreground: true }));
    if (!group || group.dissolved) throw groupInviteError('ERR_NOT_FOUND');
    return group;
  }

  async function checkIdentity(did: Did, signal: AbortSignal): Promise<void> {
    assertInviteExpirySession(await unless(signal, ports.requireSession()), did);
  }

  async function asPrivateOwner(
    { groupId, selfDid }: GroupInviteRequest,
    signal: AbortSignal,
  ): Promise<PrivateOwner> {
    const [group, owner] = await unless(
      signal,
      Promise.all([ports.getPrivacyGroup(groupId), ports.getGk(selfDid, groupId)]),
    );
    if (!group || group.dissolved) throw groupInviteError('ERR_NOT_FOUND');
    if (!owner) throw groupInviteError('MISSING_PRIVACY_KEY');
    const ownerAnon = bytesToHex(owner.sign.publicKey);
    if (group.ownerAnon !== ownerAnon) throw groupInviteError('ERR_NOT_OWNER');
    return { owner, ownerAnon, inviteVer: group.inviteVer };
  }

  async function loadNormal(
    { groupId, selfDid }: GroupInviteRequest,
    signal: AbortSignal,
  ): Promise<LoadedGroupInvite> {
    const group = await readOpenGroup(groupId, signal);
    if (bodyOf(group.ownerDid) !== bodyOf(selfDid)) return loadAsMember(group, signal);

    if (group.inviteVer <= 0) await unless(signal, groups.ensureInvite(groupId, selfDid, signal));
    const state = await unless(signal, normal.getInviteExpiry(groupId, selfDid));
    shown.setGroupInviteExpiry(selfDid, groupId, state);
    const { ver, found, expiry } = state;
    if (!found) return { ver, isOwner: true, isInvalid: true, link: '' };
    const link = linkTo(groupId, ver);
    return { ver, isOwner: true, isInvalid: isOver(expiry), expiry, link };
  }

  async function loadAsMember(
    { groupId, inviteVer }: GroupRecord,
    signal: AbortSignal,
  ): Promise<LoadedGroupInvite> {
    const tokenOf = async (ver: number) =>
      ver > 0 ? unless(signal, normal.getInviteToken(groupId, ver)) : null;
    let ver = inviteVer;
    let token = await tokenOf(ver);
    if (token && !(token.valid && token.ver === ver)) {
      // The owner may have made a new one meanwhile.
      ver = (await readOpenGroup(groupId, signal)).inviteVer;
      if (ver !== inviteVer) token = await tokenOf(ver);
    }
    if (!token) return { ver, isOwner: false, isInvalid: true, link: '' };
    const isCurrent = token.ver === ver;
    return {
      ver,
      isOwner: false,
      isInvalid: !token.valid || !isCurrent,
      expiry: isCurrent ? (token.expiry ?? 0) : undefined,
      link: linkTo(groupId, ver),
    };
  }

  async function loadPrivate(
    request: GroupInviteRequest,
    signal: AbortSignal,
  ): Promise<LoadedGroupInvite> {
    const { groupId, selfDid, name } = request;
    const isLinkWanted = links.capturePrivacyInviteLinkWrite(selfDid, groupId);
    const { owner, ownerAnon, inviteVer } = await asPrivateOwner(request, signal);
    if (inviteVer <= 0) return { ver: inviteVer, isOwner: true, isInvalid: true, link: '' };

    const state = await unless(signal, privacy.getPrivacyInviteExpiry(groupId, owner));
    const { ver, originalExpiry } = state;
    if (ver < inviteVer) throw groupInviteError('ERR_INVITE_VERSION_CHANGED');

    const reading = links.readPrivacyInviteLink(selfDid, groupId, ver, ownerAnon);
    let link = (await unless(signal, reading)) ?? '';
    const saidByLink = parsePrivacyInvite(link)?.expiry;
    const issued = originalExpiry ?? saidByLink;
    if (saidByLink !== undefined && saidByLink !== issued) {
      throw new Error('group-invite: local invitation disagrees with issuance proof');
    }
    if (!link && issued !== undefined) {
      await checkIdentity(selfDid, signal);
      link = buildPrivacyInviteLink(owner, groupId, name, ver, issued);
      await unless(
        signal,
        links.savePrivacyInviteLink(selfDid, groupId, ver, ownerAnon, link, isLinkWanted),
      );
    }

    shown.setGroupInviteExpiry(selfDid, groupId, { ...state, originalExpiry: issued });
    const expiry = state.found ? state.expiry : issued;
    return { ver, isOwner: true, isInvalid: isOver(expiry ?? 0), expiry, link };
  }

  async function renewPrivate(
    request: GroupInviteRequest,
    expected: number,
    signal: AbortSignal,
  ): Promise<void> {
    const { groupId, selfDid, name } = request;
    const isLinkWanted = links.capturePrivacyInviteLinkWrite(selfDid, groupId);
    const { owner, ownerAnon, inviteVer } = await asPrivateOwner(request, signal);
    if (inviteVer !== expected) throw groupInviteError('ERR_INVITE_VERSION_CHANGED');
    await checkIdentity(selfDid, signal);
    // From here on the old link is useless, so that the new one is kept whoever still waits.
    const { newVer: ver } = await privacy.rotatePrivacyInvite(groupId, expected, owner);
    const link = buildPrivacyInviteLink(owner, groupId, name, ver);
    await links.savePrivacyInviteLink(selfDid, groupId, ver, ownerAnon, link, isLinkWanted);
    const state = { ver, found: false, expiry: 0, revision: '0', originalExpiry: 0 };
    shown.setGroupInviteExpiry(selfDid, groupId, state);
  }

  return {
    async loadGroupInvite(
      request: GroupInviteRequest,
      signal: AbortSignal,
    ): Promise<LoadedGroupInvite> {
      await unless(signal, ports.waitForGroupInviteExpiry(request.selfDid, request.groupId));
      return request.isPrivate ? loadPrivate(request, signal) : loadNormal(request, signal);
    },

    /** Fails when `expected` isn't the current version. The new one never expires at first. */
    async regenerateGroupInvite(
      request: GroupInviteRequest,
      expected: number,
      signal: AbortSignal,
    ): Promise<void> {
      if (signal.aborted) throw cancelled();
      if (request.isPrivate) return renewPrivate(request, expected, signal);
      await groups.regenerateInvite(request.groupId, expected, request.selfDid, signal);
    },
  };
}

/** The invite of a normal group, as it is scanned and shared. */
const linkTo = (groupId: string, ver: number): string => `kelbo://group/${groupId}#${ver}`;

const isOver = (expiry: number): boolean => expiry > 0 && expiry <= serverTimeNow();

const cancelled = (): Error => new CodedError('ERR_CANCELLED', 'group-invite: request cancelled');

/** Ends what nobody waits for any more. */
async function unless<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  const result = await work;
  if (signal.aborted) throw cancelled();
  return result;
}
