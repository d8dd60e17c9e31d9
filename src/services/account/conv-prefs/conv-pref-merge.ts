import { latestTime } from '@/services/chat/display-time';
import {
  type ConversationPref,
  SYNCED_FIELDS,
  type SyncedField,
  type SyncedPref,
} from './conv-pref-model';
import type { ConvPref } from './conv-pref-requests';

// How the records of this device and those of the store become one another.

type Merged =
  | { action: 'apply'; pref: ConversationPref }
  | { action: 'skip'; reason: 'local-newer' | 'same-version' };

/** What stays on this device stays as it is, and so does `unsent`. */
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

/** `unsent` is what the store doesn't know yet. What was read stays read. */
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
  // One from the future would mark all that follows as read.
  readWatermark: Math.min(pref.readWm, latestTime()),
  version: pref.version,
  updatedAt: pref.updatedAt,
});

/** Whether a conversation is hidden or deleted here is nobody else's business. */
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
