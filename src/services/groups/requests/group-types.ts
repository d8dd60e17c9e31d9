import type { Did } from '@/lib/did';
import type { MessageOrder, MessageRowId } from '@/services/chat/chat-records';
import type { Grant } from '@/services/crypto';

// In these types, group ids, keys and signatures are lower-case hex unless a comment says
// otherwise. Times are in milliseconds of server time.

export type GroupRole = 'owner' | 'member';
export type MemberStatus = 'active' | 'removed' | 'left';

/** A group that the identity belongs to, normal or private. */
export interface MyGroupRef {
  groupId: string;
  role: GroupRole;
  joinedAt: number;
  /** Whether notifications are off. Only earlier versions of the app set this. */
  muted?: boolean;
}

export interface GroupMember {
  groupId: string;
  memberRef: Did;
  role: GroupRole;
  /** The group's key epoch when the member joined. */
  joinedEpoch: number;
  status: MemberStatus;
  /** When the member's mute ends. 0 or missing if the member isn't muted. */
  muteUntil?: number;
}

/** A member of a group, as read from the servers. */
export interface GroupMembership extends GroupMember {
  /**
   * How the member joined, such as "owner-add", "invite-v2" (by a link) or "apply-v2" (the owner
   * accepted their application).
   */
  source?: string;
  muteUntil: number;
}

/** The fields that normal and private groups share. */
export interface GroupInfo {
  name: string;
  avatarRef?: string;
  keyEpoch: number;
  /** The version of the invite. 0 if the group has none. */
  inviteVer: number;
  dissolved?: boolean;
  descriptionEnc?: string;
  announcementEnc?: string;
  /** Until this time only the owner may write in the chat. */
  muteAllUntil: number;
  /** Rises with every change of the name, picture, description or announcement. */
  metaVersion: number;
}

export interface GroupRecord extends GroupInfo {
  groupId: string;
  ownerDid: Did;
  memberCap: number;
  /** Whether the owner has to accept new members. */
  confirmJoin?: boolean;
}

export interface PrivacyGroupRecord extends GroupInfo {
  /** The public key that the owner signs with. */
  ownerAnon?: string;
}

/** The others know this member only by two keys: one for signatures, one for encryption. */
export interface PrivacyGroupMember {
  groupId: string;
  signPub: string;
  boxPub: string;
  pseudonym: string;
  joinedEpoch: number;
  status: MemberStatus;
}

/** The answer to the question whether the identity still belongs to a group. */
export interface MembershipVerdict {
  /**
   * "unknown": the server couldn't be asked, its answer doesn't show whether the identity is still
   * a member, or the group has changed on this device meanwhile.
   */
  verdict: 'member' | 'gone' | 'unknown';
  /** The group's name. Only for members of normal groups. */
  name?: string;
}

/** A normal group in the list that the identity's devices share. */
export interface MyGroupIndexEntry extends MyGroupRef {
  /**
   * The revision of the group's entry in the identity's list of groups: a number of up to 64 bits,
   * as text.
   */
  rev: string;
}

/** A private group in the list that the identity's devices share. */
export interface PrivacyIndexEntry {
  groupId: string;
  signPub: string;
  boxPub: string;
  joinedAt: number;
  /** The identity's keys in this group, encrypted for its own devices. */
  myGkEnc?: string;
  rev: string;
}

export type GroupIndexEntry =
  { kind: 'normal'; ref: MyGroupIndexEntry } | { kind: 'privacy'; ref: PrivacyIndexEntry };

/** A group in the identity's own list that couldn't be restored on this device yet. */
export interface PendingIndexRecord {
  entry: GroupIndexEntry;
  failures: number;
  /**
   * How many of the next attempts to restore groups leave this one out, because it has failed
   * before.
   */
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

/** The owner's signed permission to join a private group. Anybody who has it may join. */
export interface InviteToken {
  ver: number;
  /** When the invite expires. 0 for never. */
  expiry: number;
  /** The owner's signature of the group's id, `ver` and `expiry`, in standard base64. */
  ownerSig: string;
}

/** An invite link of a private group. */
export interface PrivacyInvite extends InviteToken {
  gid: string;
  ownerAnon: string;
  name: string;
}

export interface InviteExpiryState {
  ver: number;
  /**
   * False if the store has no expiry for this invite. In private groups, `originalExpiry` then
   * applies.
   */
  found: boolean;
  /** When the invite expires. 0 for never. */
  expiry: number;
  /**
   * How many times the owner has changed the invite's expiry. A number of up to 64 bits, as text.
   */
  revision: string;
  /** Only in private groups: when the invite expires according to its link. */
  originalExpiry?: number;
}

/**
 * "pending": the user has applied to join and waits for the owner's answer. "revoked": the
 * invitation can't be used any more. Each key names an invitation card, or the group that the user
 * has applied to.
 */
export type InviteCardStatuses = Readonly<Record<string, 'pending' | 'revoked'>>;

/** Tells the identity's other devices that it has left a group, whether private or normal. */
export interface PrivacyLeaveNotice {
  groupId: string;
  /**
   * The id of the membership that has ended, or zeros for a normal group. It is no public key: the
   * name stays because stored notices have it.
   */
  signPub: string;
}

export interface AnnouncementState {
  /** Whether the group has an announcement, even if this device can't read it. */
  hasEnc: boolean;
  plain: { text: string; by: string; at: number } | null;
  /** The version of the group's record that this state was read from. 0 if unknown. */
  metaVersion: number;
  /** The announcement as the store has it, encrypted. */
  envelope?: Uint8Array | undefined;
}

/** The device that sends messages to a group, with its keys. */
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
  /** One of `MSG_TYPE`, or a message type of calls. */
  messageType: number;
  ts: number;
  order: MessageOrder;
  fromMe: boolean;
}

/** A decrypted message of a group. */
export type GroupMessageItem = GroupItem &
  ({ senderDid: Did } | { senderSignPubHex: string; pseudonym: string });

/** The message that gives a member of a normal group the group's key. */
export interface KeyDistFrame {
  groupId: string;
  keyEpoch: number;
  key: Uint8Array;
  /**
   * The key of the group's announcement, because the group key in this message may not decrypt it.
   * Missing if the sender doesn't have it, and in messages that give all members a new key.
   */
  announcement?: { epoch: number; key: Uint8Array };
}
