import type { Did } from '@/lib/did';

export type ContactState = 'single' | 'blocked';

/** A person whom the user has added or blocked. Of others, only a `PeerCard` is stored. */
export interface Contact {
  did: Did;
  state: ContactState;
  /** The state that a blocked contact returns to when unblocked. */
  prevState?: 'single' | 'stranger';
  /** The name that the user has given to the contact. */
  remark?: string;
  /** When the store confirmed the remark. 0 or missing if unknown. */
  remarkAt?: number;
  nickname?: string;
  username?: string;
  avatarRef?: string;
  /** When the contact was added on this device. */
  addedAt: number;
}

/**
 * A contact as the store returns it. Missing fields keep their local values, except for `remark`.
 */
export interface RemoteContact {
  did: Did;
  state?: ContactState;
  /**
   * The store's remark replaces the local one if its `remarkAt` is later, or if there is no local
   * one. If the store's remark is missing and `remarkAt` is later, the local one is deleted.
   */
  remark?: string;
  remarkAt?: number;
  nickname?: string;
  username?: string;
  avatarRef?: string;
}

/** The public names and picture of a person. */
export interface PeerCard {
  /**
   * Empty if the profile has no nickname. Missing if there is no profile, or it couldn't be loaded.
   */
  nickname?: string;
  username?: string;
  avatarRef?: string;
}

/** The record that the store keeps for a contact. */
export interface RelationEdge {
  ownerDid: Did;
  peerDid: Did;
  state: ContactState;
  /** The encrypted remark in base64. Only the user's own devices can decrypt it. */
  remarkEnc?: string;
  updatedAt: number;
}

export interface StoreProfile {
  did: Did;
  exists: boolean;
  username?: string;
  nickname?: string;
  avatarRef?: string;
  version?: number;
}
