/** All that the network remembers. Identities, devices and keys are written in base64. */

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
  /** The identity that it paid for. */
  usedFor?: string;
}

type Issuance = Reply<(typeof privateGroups)['/v1/privacy-groups/invite/expiry/get']>['issuance'];
type Applications = Reply<(typeof groups)['/v1/groups/apply/list']>['applications'];
type Index = Reply<(typeof groupIndex)['/v1/my-groups/list']>;

export interface Group {
  kind: 'normal' | 'private';
  /** An identity; in a private group a signing key. */
  owner: string;
  name: string;
  avatarUrl?: string | undefined;
  memberCap: number;
  confirmJoin: boolean;
  isDissolved: boolean;
  /** Rises whenever the members need another key. */
  keyEpoch: number;
  membersRevision: number;
  metaVersion: string;
  descriptionEnc?: string | undefined;
  announcementEnc?: string | undefined;
  muteAllUntil: string;
  /** Version 0: there is none. */
  invite: { ver: number; expiry: string; revision: string };
  /** How the owner of a private group signed for the invite. */
  issuance?: Issuance;
}

export interface Member {
  /** An identity; in a private group a signing key. */
  ref: string;
  role: 'MEMBER_ROLE_OWNER' | 'MEMBER_ROLE_MEMBER';
  joinedEpoch: number;
  source: 'create' | 'owner-add' | 'invite-v2' | 'apply-v2';
  status: 'MEMBER_STATUS_ACTIVE' | 'MEMBER_STATUS_REMOVED' | 'MEMBER_STATUS_LEFT';
  muteUntil: string;
  /** In private groups; that of the owner is never told. */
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

    /** By identity. */
    accounts: table<Account>('accounts'),
    /** By identity and device. */
    devices: table<Device>('devices'),
    /** Whose a device is, by its id. */
    deviceOwners: table<string>('device-owners'),
    /** By signer key. */
    signers: table<{ did: string; revoked: boolean }>('signers'),
    /** One-time prekeys that were handed out, by key. */
    spentPrekeys: table<true>('spent-prekeys'),
    /** By chain, payer and transaction. */
    payments: table<Payment>('payments'),

    /** By address and index stamp. */
    messages: table<StoredMessage>('messages'),
    /** The newest index stamp, by address. */
    newestStamps: table<string>('newest-stamps'),
    /** By address, id and content, so that a message that is sent again isn't kept twice. */
    messageIds: table<true>('message-ids'),
    /** Reactions by address and the message that they refer to. */
    reactions: table<StoredMessage>('reactions'),
    /** Who has written to whom: by receiver and sender. */
    senders: table<string>('senders'),
    /** When an identity was last there. */
    presence: table<number>('presence'),

    /** By owner and peer. */
    relations: table<Relation>('relations'),
    /** By owner and peer. */
    blocks: table<{ blockedDid: string; createdAt: string }>('blocks'),
    profiles: table<Profile>('profiles'),
    /** By owner and session address. */
    preferences: table<Preference>('preferences'),
    privacy: table<Privacy>('privacy'),
    settings: table<Settings>('settings'),

    groups: table<Group>('groups'),
    /** Which group has an address. */
    groupAddresses: table<string>('group-addresses'),
    /** By group and identity or signing key. */
    members: table<Member>('members'),
    /** By group and identity. */
    applications: table<Application>('applications'),
    /** The groups of an identity, by owner, kind and group. */
    groupIndex: table<IndexEntry>('group-index'),
    /** The newest revision in that list, by owner. */
    indexRevisions: table<string>('index-revisions'),

    /** Phones that want pushes, by identity and device. */
    pushTokens: table<PushToken>('push-tokens'),
    /** The same for private groups, by group, signing key and the phone's tag. */
    pushBinds: table<PushBind>('push-binds'),

    /** By the index of a credential. */
    backups: table<Request<(typeof backups)['/v1/backup/put']>['blobs']>('backups'),
    hints: table<Request<(typeof backups)['/v1/pwhint/put']>['hint']>('hints'),
    /** By node and index. */
    shares: table<string>('shares'),

    /** Who has a name, by the name in lower case. */
    names: table<{ did: string; name: string; releasedAt?: number }>('names'),
    /** By identity. */
    usernames: table<string>('usernames'),
    /** Sealed files, by their key. */
    media: table<Uint8Array>('media'),
    logs: table<Uint8Array>('logs'),
    /** What the sign-in pages sign with. */
    secrets: table<string>('secrets'),
    /** Sign-ins that wait to be exchanged, by their code. */
    signInCodes: table<{ idToken: string; challenge?: string }>('sign-in-codes'),
  };
}
