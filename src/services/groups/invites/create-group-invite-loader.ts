import { bytesToHex } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { GroupIdentity } from '@/services/crypto';
import { readOpenGroup } from '@/services/groups/normal/normal-group-invites';
import { ensureInvite, regenerateInvite } from '@/services/groups/normal/normal-group-service';
import { buildPrivacyInviteLink } from '@/services/groups/privacy/create-privacy-group-service';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { parsePrivacyInvite } from '@/services/groups/privacy/privacy-invite-link';
import {
  capturePrivacyInviteLinkWrite,
  readPrivacyInviteLink,
  savePrivacyInviteLink,
} from '@/services/groups/privacy/privacy-invite-store';
import { getInviteToken } from '@/services/groups/requests/group-invite-requests';
import type { GroupRecord, InviteExpiryState } from '@/services/groups/requests/group-types';
import { assertInviteExpirySession } from '@/services/groups/requests/invite-expiry';
import { getPrivacyGroup } from '@/services/groups/requests/privacy-group-requests';
import { rotatePrivacyInvite } from '@/services/groups/requests/privacy-invite-requests';
import type { ServiceError } from '@/services/http/service-error';
import { requireSession } from '@/services/store/signed-request';
import { groupInviteError } from './invite-errors';
import { refreshGroupInviteExpiry, waitForGroupInviteExpiry } from './invite-expiry-saver';

export interface GroupInviteRequest {
  groupId: string;
  selfDid: Did;
  isPrivate: boolean;
  /** The group's name. The link of a private group contains it. */
  name: string;
}

export interface LoadedGroupInvite {
  /** The invite's version. 0 if the group has no invite. */
  ver: number;
  isOwner: boolean;
  /** Whether the invite can't be used any more. */
  isInvalid: boolean;
  /** When the invite expires, 0 for never. Missing if that is unknown. */
  expiry?: number;
  /**
   * Empty if the group has no invite, or if the owner's phone has lost a private group's link and
   * can't sign the same one again.
   */
  link: string;
}

interface GroupInviteLoaderPorts {
  /** Shows when an invite expires. */
  setGroupInviteExpiry(did: Did, groupId: string, state: InviteExpiryState): void;
}

/** The keys of a private group's owner, and the group's present invite. */
interface PrivateOwner {
  owner: GroupIdentity;
  ownerAnon: string;
  inviteVer: number;
}

/**
 * Loads the link with which others can join a group. The owner can also replace it: then the old
 * link stops working. A normal group's link contains the invite's version, which the store keeps. A
 * private group's link is signed by the owner, and only the owner's phone keeps it. If it is
 * missing there, as on a new phone, the phone signs it again.
 */
export function createGroupInviteLoader({ setGroupInviteExpiry }: GroupInviteLoaderPorts) {
  async function checkIdentity(did: Did, signal: AbortSignal): Promise<void> {
    assertInviteExpirySession(await unlessCancelled(signal, requireSession()), did);
  }

  async function asPrivateOwner(
    { groupId, selfDid }: GroupInviteRequest,
    signal: AbortSignal,
  ): Promise<PrivateOwner> {
    const [group, owner] = await unlessCancelled(
      signal,
      Promise.all([getPrivacyGroup(groupId), getGk(selfDid, groupId)]),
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

    if (group.inviteVer <= 0) await unlessCancelled(signal, ensureInvite(groupId, selfDid, signal));
    const target = { selfDid, groupId, ver: group.inviteVer, isPrivate: false };
    const reading = refreshGroupInviteExpiry(target);
    const { ver, found, expiry } = await unlessCancelled(signal, reading);
    if (!found) return { ver, isOwner: true, isInvalid: true, link: '' };
    const link = linkTo(groupId, ver);
    return { ver, isOwner: true, isInvalid: isOver(expiry), expiry, link };
  }

  async function loadAsMember(
    { groupId, inviteVer }: GroupRecord,
    signal: AbortSignal,
  ): Promise<LoadedGroupInvite> {
    const tokenOf = async (ver: number) =>
      ver > 0 ? unlessCancelled(signal, getInviteToken(groupId, ver)) : null;
    let ver = inviteVer;
    let token = await tokenOf(ver);
    if (token && !(token.valid && token.ver === ver)) {
      // The owner may have replaced the invite since the group was read.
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
    const isLinkWanted = capturePrivacyInviteLinkWrite(selfDid, groupId);
    const { owner, ownerAnon, inviteVer } = await asPrivateOwner(request, signal);
    if (inviteVer <= 0) return { ver: inviteVer, isOwner: true, isInvalid: true, link: '' };

    const target = { selfDid, groupId, ver: inviteVer, isPrivate: true };
    const state = await unlessCancelled(signal, refreshGroupInviteExpiry(target));
    const { ver, originalExpiry: issued } = state;
    if (ver < inviteVer) throw groupInviteError('ERR_INVITE_VERSION_CHANGED');

    const reading = readPrivacyInviteLink(selfDid, groupId, ver, ownerAnon);
    let link = (await unlessCancelled(signal, reading)) ?? '';
    const saidByLink = parsePrivacyInvite(link)?.expiry;
    if (saidByLink !== undefined && saidByLink !== issued) {
      throw new Error('group-invite: local invitation disagrees with issuance proof');
    }
    if (!link && issued !== undefined) {
      await checkIdentity(selfDid, signal);
      link = buildPrivacyInviteLink(owner, groupId, name, ver, issued);
      await unlessCancelled(
        signal,
        savePrivacyInviteLink(selfDid, groupId, ver, ownerAnon, link, isLinkWanted),
      );
    }

    const expiry = state.found ? state.expiry : issued;
    return { ver, isOwner: true, isInvalid: isOver(expiry ?? 0), expiry, link };
  }

  /** Without `expected`, replaces whatever version there is. Does nothing if there is none. */
  async function renewPrivate(
    request: GroupInviteRequest,
    signal: AbortSignal,
    expected?: number,
  ): Promise<void> {
    const { groupId, selfDid, name } = request;
    const isLinkWanted = capturePrivacyInviteLinkWrite(selfDid, groupId);
    const { owner, ownerAnon, inviteVer } = await asPrivateOwner(request, signal);
    if (expected === undefined && inviteVer <= 0) return;
    if (inviteVer !== (expected ?? inviteVer)) {
      throw groupInviteError('ERR_INVITE_VERSION_CHANGED');
    }
    await checkIdentity(selfDid, signal);
    // This call makes the old link useless. The new one must then be saved, so `signal` is ignored
    // from here on.
    const { newVer: ver } = await rotatePrivacyInvite(groupId, inviteVer, owner);
    const link = buildPrivacyInviteLink(owner, groupId, name, ver);
    await savePrivacyInviteLink(selfDid, groupId, ver, ownerAnon, link, isLinkWanted);
    const state = { ver, found: false, expiry: 0, revision: '0', originalExpiry: 0 };
    setGroupInviteExpiry(selfDid, groupId, state);
  }

  return {
    async loadGroupInvite(
      request: GroupInviteRequest,
      signal: AbortSignal,
    ): Promise<LoadedGroupInvite> {
      await unlessCancelled(signal, waitForGroupInviteExpiry(request.selfDid, request.groupId));
      return request.isPrivate ? loadPrivate(request, signal) : loadNormal(request, signal);
    },

    /**
     * Replaces the group's invite by a new version, which doesn't expire. Fails if `expected` isn't
     * the current version.
     */
    async regenerateGroupInvite(
      request: GroupInviteRequest,
      expected: number,
      signal: AbortSignal,
    ): Promise<void> {
      if (signal.aborted) throw cancelled();
      if (request.isPrivate) return renewPrivate(request, signal, expected);
      await regenerateInvite(request.groupId, expected, request.selfDid, signal);
    },

    /** Makes the link of a private group useless for everybody who has it. */
    async endPrivateLink(request: Omit<GroupInviteRequest, 'isPrivate'>): Promise<void> {
      const renew = () =>
        renewPrivate({ ...request, isPrivate: true }, new AbortController().signal);
      // If two devices of the owner do this at once, the store refuses one of them, which has to read
      // the link's version again.
      await renew().catch((error: ServiceError) => {
        if (error.status === undefined) throw error;
        return renew();
      });
    },
  };
}

/** The link of a normal group's invite. */
const linkTo = (groupId: string, ver: number): string => `kelbo://group/${groupId}#${ver}`;

const isOver = (expiry: number): boolean => expiry > 0 && expiry <= serverTimeNow();

const cancelled = (): Error => new CodedError('ERR_CANCELLED', 'group-invite: request cancelled');

async function unlessCancelled<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  const result = await work;
  if (signal.aborted) throw cancelled();
  return result;
}
