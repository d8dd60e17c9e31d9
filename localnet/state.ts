/**
 * All data that the servers of the local network keep. Identities, devices and keys are written in
 * base64.
 */

import type { accounts, push } from './contract/accounts.ts';
import type { groupIndex, groups } from './contract/groups.ts';
import type { storedMessage } from './contract/messages.ts';
import type { people } from './contract/people.ts';
import type { privateGroups } from './contract/private-groups.ts';
import type { backups, scan } from './contract/sign-in.ts';
import type { Reply, Request } from './endpoint.ts';
import type { Json } from './fields.ts';
import { openRecords } from './records.ts';

type Published = Request<(typeof accounts)['/v1/devices/publish']>['device'];
type Relations = Reply<(typeof people)['/v1/relations/list']>['edges'];
type Preferences = Reply<(typeof people)['/v1/conv-prefs/list']>['prefs'];

export interface Account {
  accountIkPub: string;
  registeredAt: number;
  revoked: boolean;
}

export interface Device extends Published {
  revoked: boolean;
  lastActiveAt: number;
  onlineUntil: number;
}

export interface Payment {
  transfer: Reply<(typeof scan)['/v1/transfers/:chain/:payer']>['transfers'][number];
  /** The identity whose registration this payment was used for. */
  usedFor?: string;
}

type Issuance = Reply<(typeof privateGroups)['/v1/privacy-groups/invite/expiry/get']>['issuance'];
type Applications = Reply<(typeof groups)['/v1/groups/apply/list']>['applications'];
type Index = Reply<(typeof groupIndex)['/v1/my-groups/list']>;

export interface Group {
  kind: 'normal' | 'private';
  /** The owner's identity or, in a private group, their signing key. */
  owner: string;
  name: string;
  avatarUrl?: string | undefined;
  memberCap: number;
  confirmJoin: boolean;
  isDissolved: boolean;
  /** Increases whenever the members need a new key. */
  keyEpoch: number;
  membersRevision: number;
  metaVersion: string;
  descriptionEnc?: string | undefined;
  announcementEnc?: string | undefined;
  muteAllUntil: string;
  /** The invite by which people may join. Version 0 means that there is none. */
  invite: { ver: number; expiry: string; revision: string };
  /**
   * In a private group, the owner's signature of this invite's version and first expiry. `invite`
   * may have another expiry by now.
   */
  issuance?: Issuance;
}

export interface Member {
  /** The member's identity or, in a private group, their signing key. */
  ref: string;
  role: 'MEMBER_ROLE_OWNER' | 'MEMBER_ROLE_MEMBER';
  joinedEpoch: number;
  source: 'create' | 'owner-add' | 'invite-v2' | 'apply-v2';
  status: 'MEMBER_STATUS_ACTIVE' | 'MEMBER_STATUS_REMOVED' | 'MEMBER_STATUS_LEFT';
  muteUntil: string;
  /**
   * The public key with which group keys are encrypted for the member, in private groups only. It
   * isn't stored for the owner.
   */
  boxPub?: string;
}

export type Application = Applications[number];
export type IndexEntry =
  { normal: Index['normal'][number] } | { privacy: Index['privacy'][number] };
export type StoredMessage = Json<typeof storedMessage>;
export type Relation = Relations[number];
export type Preference = Preferences[number];
export type Profile = Request<(typeof people)['/v1/profile/put']>['profile'];
export type Privacy = Request<(typeof people)['/v1/privacy/put']>['prefs'];
export type Settings = Request<(typeof people)['/v1/settings/put']>['settings'];

export type PushToken = Request<(typeof push)['/v1/push/token/put']>['entry'];
export type PushBind = Request<(typeof push)['/v1/push/bind/put']>['bind'];

export type State = ReturnType<typeof openState>;

export function openState(file?: string) {
  const { table, atomic, close } = openRecords(file);
  return {
    atomic,
    close,

    /** The accounts. The key is the identity. */
    accounts: table<Account>('accounts'),
    /** The devices. The key is the identity and the device. */
    devices: table<Device>('devices'),
    /** The identities that devices belong to. The key is the device's id. */
    deviceOwners: table<string>('device-owners'),
    /**
     * Whose device each signing key belongs to, and whether it was revoked. The table's key is the
     * signing key.
     */
    signers: table<{ did: string; revoked: boolean }>('signers'),
    /** One-time prekeys that were given out. The table's key is the prekey. */
    spentPrekeys: table<true>('spent-prekeys'),
    /** Payments of the registration fee. The key is chain, payer and transaction. */
    payments: table<Payment>('payments'),

    /**
     * The stored messages. The key is the address of the chat, the same for both directions, and a
     * stamp that grows with each message there, followed by the message's id.
     */
    messages: table<StoredMessage>('messages'),
    /**
     * The stamp of the newest message in each chat. The next one there gets a higher stamp. The key
     * is the chat's address.
     */
    newestStamps: table<string>('newest-stamps'),
    /** Address, id and content of stored messages, so that a repeated one isn't stored twice. */
    messageIds: table<true>('message-ids'),
    /**
     * The reactions. The key is the chat's address, the message to which the reaction refers, and
     * the reaction's own stamp and id.
     */
    reactions: table<StoredMessage>('reactions'),
    /** Who has written to whom. The key is receiver and sender. */
    senders: table<string>('senders'),
    /** When an identity was last online. */
    presence: table<number>('presence'),

    /** The contacts. The key is the owner and the contact. */
    relations: table<Relation>('relations'),
    /** Who has blocked whom. The key is the DIDs of both, in this order. */
    blocks: table<{ blockedDid: string; createdAt: string }>('blocks'),
    profiles: table<Profile>('profiles'),
    /** Preferences of conversations. The key is the owner and the conversation's address. */
    preferences: table<Preference>('preferences'),
    privacy: table<Privacy>('privacy'),
    settings: table<Settings>('settings'),

    groups: table<Group>('groups'),
    /** The ids of groups. The key is the address to which a group's messages are sent. */
    groupAddresses: table<string>('group-addresses'),
    /** The members of groups. The key is the group and the member's identity or signing key. */
    members: table<Member>('members'),
    /** Requests to join a group. The key is the group and the identity. */
    applications: table<Application>('applications'),
    /** The groups of an identity. The key is the identity, "normal" or "privacy", and the group. */
    groupIndex: table<IndexEntry>('group-index'),
    /**
     * The last revision given to an entry in an identity's list of groups. The key is the owner.
     */
    indexRevisions: table<string>('index-revisions'),

    /** Phones that want pushes. The key is identity and device. */
    pushTokens: table<PushToken>('push-tokens'),
    /**
     * Phones that want pushes of a private group. The key is the group, the member's signing key,
     * and `devTag`, which stands for the phone without revealing it.
     */
    pushBinds: table<PushBind>('push-binds'),

    /**
     * The encrypted backups. Each is stored under the `index` that a phone derives from the account
     * or wallet with which the user signs in.
     */
    backups: table<Request<(typeof backups)['/v1/backup/put']>['blobs']>('backups'),
    hints: table<Request<(typeof backups)['/v1/pwhint/put']>['hint']>('hints'),
    /**
     * The threshold nodes' shares of the keys that encrypt backups. Each is stored under its node
     * and the `index` that its backup has in `backups`.
     */
    shares: table<string>('shares'),

    /** The owners of usernames. The key is the name in lower case. */
    names: table<{ did: string; name: string; releasedAt?: number }>('names'),
    /** The username of each identity. */
    usernames: table<string>('usernames'),
    /** The encrypted files, by the end of their address. */
    media: table<Uint8Array>('media'),
    logs: table<Uint8Array>('logs'),
    /**
     * The servers' private keys: one signs the id tokens of the sign-in pages, the other decrypts
     * the tokens of phones that want pushes.
     */
    secrets: table<string>('secrets'),
    /** Finished sign-ins whose code wasn't exchanged for the token yet. The key is the code. */
    signInCodes: table<{ idToken: string; challenge?: string }>('sign-in-codes'),
  };
}
