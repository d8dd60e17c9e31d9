import type { Did } from '@/lib/did';

export type ContactState = 'single' | 'blocked';

/** Whom the identity has added or blocked. Everybody else is a stranger. */
export interface Contact {
  did: Did;
  state: ContactState;
  /** What a blocked one becomes again. */
  prevState?: 'single' | 'stranger';
  /** How the identity itself calls the contact. */
  remark?: string;
  /** When the store confirmed the remark; 0 or missing when nobody knows. */
  remarkAt?: number;
  nickname?: string;
  username?: string;
  avatarRef?: string;
  /** When it came to this device. */
  addedAt: number;
}

/** A contact as the store gives it. What is missing stays as it is here. */
export interface RemoteContact {
  did: Did;
  state?: ContactState;
  /** Counts only with `remarkAt`; the later one wins. */
  remark?: string;
  remarkAt?: number;
  nickname?: string;
  username?: string;
  avatarRef?: string;
}

/** How somebody presents themselves to everybody. */
export interface PeerCard {
  /** Empty when the profile has none, missing when there is no profile. */
  nickname?: string;
  username?: string;
  avatarRef?: string;
}

/** A contact as the store keeps it. */
export interface RelationEdge {
  ownerDid: Did;
  peerDid: Did;
  state: ContactState;
  /** Base64, and only the identity's own devices can open it. */
  remarkEnc?: string;
  updatedAt: number;
}

/** A public profile as the store keeps it. */
export interface StoreProfile {
  did: Did;
  exists: boolean;
  username?: string;
  nickname?: string;
  avatarRef?: string;
  version?: number;
}
