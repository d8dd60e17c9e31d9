/** All that the network remembers. Identities, devices and keys are written in base64. */

import type { accounts } from './contract/accounts.ts';
import type { storedMessage } from './contract/messages.ts';
import type { people } from './contract/people.ts';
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

export type StoredMessage = Json<typeof storedMessage>;
export type Relation = Relations[number];
export type Preference = Preferences[number];
export type Profile = Request<(typeof people)['/v1/profile/put']>['profile'];
export type Privacy = Request<(typeof people)['/v1/privacy/put']>['prefs'];
export type Settings = Request<(typeof people)['/v1/settings/put']>['settings'];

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
    /** Message ids by address, so that one that is sent again isn't kept twice. */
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
