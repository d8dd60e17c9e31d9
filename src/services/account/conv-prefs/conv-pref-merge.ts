import { latestTime } from '@/services/chat/display-time';
import {
  type ConversationPref,
  SYNCED_FIELDS,
  type SyncedField,
  type SyncedPref,
} from './conv-pref-model';
import type { ConvPref } from './conv-pref-requests';

// This file merges the conversation settings of this device with those that the store has.

type Merged =
  | { action: 'apply'; pref: ConversationPref }
  | { action: 'skip'; reason: 'local-newer' | 'same-version' };

/**
 * Takes over a record from the store if it is newer. Fields that the user's devices don't share
 * keep their local values. So do those in `unsent`, which the store doesn't have yet.
 */
export function mergeRemote(
  local: ConversationPref | undefined,
  remote: SyncedPref,
  fallback: ConversationPref,
  unsent?: readonly SyncedField[],
): Merged {
  if (local && local.version > remote.version) return { action: 'skip', reason: 'local-newer' };
  if (local?.version === remote.version) return { action: 'skip', reason: 'same-version' };
  return { action: 'apply', pref: mergeSynced(local ?? fallback, remote, unsent) };
}

/**
 * Replaces the local values of the fields that the user's devices share by the store's, without
 * comparing versions. Fields in `unsent` keep their local values, because the store doesn't have
 * them yet. The read mark never moves back.
 */
export function mergeSynced(
  local: ConversationPref,
  remote: SyncedPref,
  unsent: readonly SyncedField[] = [],
): ConversationPref {
  const news = SYNCED_FIELDS.filter((field) => !unsent.includes(field));
  return {
    ...local,
    ...Object.fromEntries(news.map((field) => [field, remote[field]])),
    readWatermark: Math.max(local.readWatermark, remote.readWatermark),
    version: remote.version,
    updatedAt: remote.updatedAt,
  };
}

export const toRemotePref = (pref: ConvPref): SyncedPref => ({
  sessionId: pref.sessionAddr,
  pinned: pref.pinned,
  pinnedAt: pref.pinnedAt || undefined,
  muted: pref.muted,
  muteUntil: pref.muteUntil || undefined,
  // The read mark is limited to the present, because one in the future would mark all later
  // messages as read.
  readWatermark: Math.min(pref.readWm, latestTime()),
  version: pref.version,
  updatedAt: pref.updatedAt,
});

/**
 * Converts a conversation's settings for the server, which doesn't learn whether the conversation
 * is hidden or deleted on this device.
 */
export const toConvPref = (pref: SyncedPref): ConvPref => ({
  sessionAddr: pref.sessionId,
  pinned: pref.pinned,
  pinnedAt: pref.pinnedAt ?? 0,
  muted: pref.muted,
  muteUntil: pref.muteUntil ?? 0,
  hidden: false,
  deleted: false,
  readWm: pref.readWatermark,
  version: pref.version,
  updatedAt: pref.updatedAt,
  ownerSeq: 0,
});
