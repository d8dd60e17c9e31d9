import type { Did, DidHex } from '@/lib/did';
import type { MessageOrder, MessageRowId } from '@/services/chat/chat-records';
import type { Grant } from '@/services/crypto';

// Group ids, keys and signatures are lower-case hex unless said otherwise, times are milliseconds
// of server time, and "sealed" texts are passed on as they are.

export type GroupRole = 'owner' | 'member';
export type MemberStatus = 'active' | 'removed' | 'left';

/** A group that the identity belongs to, normal or private. */
export interface MyGroupRef {
  groupId: string;
  role: GroupRole;
  joinedAt: number;
  /** From before muting lay in the conversation's preferences. */
  muted?: boolean;
}

export interface GroupMember {
  groupId: string;
  memberRef: Did;
  role: GroupRole;
  /** The group's key epoch when they joined. */
  joinedEpoch: number;
  status: MemberStatus;
  /** 0 or missing: may speak. */
  muteUntil?: number;
}

/** A member as the store knows them. */
export interface GroupMembership extends GroupMember {
  /** How they came in: "create", "owner-add", "invite-v2", "apply-v2" or "apply". */
  source?: string;
  muteUntil: number;
}

/** What normal and private groups have in common. */
export interface GroupInfo {
  name: string;
  avatarRef?: string;
  keyEpoch: number;
  /** 0: there is no invite. */
  inviteVer: number;
  dissolved?: boolean;
  /** Sealed. */
  descriptionEnc?: string;
  announcementEnc?: string;
  /** Until then only the owner may speak. */
  muteAllUntil: number;
  /** Rises with every change of name, avatar and texts. */
  metaVersion: number;
}

export interface GroupRecord extends GroupInfo {
  groupId: string;
  ownerDid: Did;
  memberCap: number;
  /** The owner decides about everybody who wants to join. */
  confirmJoin?: boolean;
}

export interface PrivacyGroupRecord extends GroupInfo {
  /** The owner's signing key. */
  ownerAnon?: string;
}

/** Known to the others by two keys of this group only, one to sign and one to seal for. */
export interface PrivacyGroupMember {
  groupId: string;
  signPub: string;
  boxPub: string;
  pseudonym: string;
  joinedEpoch: number;
  status: MemberStatus;
}

/** Whether the identity still belongs to a group. */
export interface MembershipVerdict {
  /** "unknown": nobody could be asked. */
  verdict: 'member' | 'gone' | 'unknown';
  /** Of the group, for members. */
  name?: string;
}

/** A normal group in the list that the identity's devices share. */
export interface MyGroupIndexEntry extends MyGroupRef {
  /** A number of up to 64 bits, as text. */
  rev: string;
}

/** A private group in that list. */
export interface PrivacyIndexEntry {
  groupId: string;
  signPub: string;
  boxPub: string;
  joinedAt: number;
  /** The sealed keys of the identity in this group. */
  myGkEnc?: string;
  rev: string;
}

export type GroupIndexEntry =
  { kind: 'normal'; ref: MyGroupIndexEntry } | { kind: 'privacy'; ref: PrivacyIndexEntry };

/** An entry that could not be restored yet. */
export interface PendingIndexRecord {
  entry: GroupIndexEntry;
  failures: number;
  /** So many passes go by before the next attempt. */
  skip: number;
}

/** An empty conversation whose group may no longer be there. */
export interface GhostCandidate {
  groupId: string;
  kind: GroupIndexEntry['kind'];
}

export interface JoinApplication {
  groupId: string;
  applicantDid: Did;
  memo?: string;
  source?: string;
  appliedAt?: number;
}

/** The owner of a private group signs that whoever holds it may join. */
export interface InviteToken {
  ver: number;
  /** 0: none. */
  expiry: number;
  /** In standard base64. */
  ownerSig: string;
}

/** An invite link of a private group. */
export interface PrivacyInvite extends InviteToken {
  gid: string;
  ownerAnon: string;
  /** Of the group. */
  name: string;
}

export interface InviteExpiryState {
  ver: number;
  /** The store has an expiry for this version. */
  found: boolean;
  /** 0: none. */
  expiry: number;
  /** A number of up to 64 bits, as text. */
  revision: string;
  /** Of a private group: what its link says. */
  originalExpiry?: number;
}

/** By card id or application slot. */
export type InviteCardStatuses = Readonly<Record<string, 'pending' | 'revoked'>>;

/** Tells the own other devices that the identity left a private group. */
export interface PrivacyLeaveNotice {
  groupId: string;
  /** Names the stay that ended. No public key, despite its name. */
  signPub: string;
}

export interface AnnouncementState {
  /** The group has an announcement, readable or not. */
  hasEnc: boolean;
  plain: { text: string; by: string; at: number } | null;
  /** Of the group's record that it came from; 0 when unknown. */
  metaVersion: number;
  /** As the store has it, sealed. */
  envelope?: Uint8Array | undefined;
}

/** The device that sends to a group. */
export interface GroupSigner {
  did: Did;
  deviceIdHex: string;
  signerSk: string;
  signerPub: string;
  grant: Grant;
}

interface GroupItem {
  rawGroupId: string;
  id: MessageRowId;
  text: string;
  raw: Uint8Array;
  /** One of `MSG_TYPE`, or of the types of calls. */
  messageType: number;
  ts: number;
  order: MessageOrder;
  fromMe: boolean;
}

/** What came on a group's topic, decrypted. */
export type GroupMessageItem = GroupItem &
  ({ senderDidHex: DidHex } | { senderSignPubHex: string; pseudonym: string });

/** Hands a member of a normal group its key. */
export interface KeyDistFrame {
  groupId: string;
  keyEpoch: number;
  key: Uint8Array;
  /** The key that the announcement is sealed with, when that is an older one. */
  announcement?: { epoch: number; key: Uint8Array };
}
