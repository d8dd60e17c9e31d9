export interface ConversationDraft {
  text: string;
  mentions?: string[];
  replyToMessageId?: string;
  updatedAt: number;
}

/** The settings of one conversation. Times are server time in milliseconds. */
export interface ConversationPref {
  /**
   * Names the conversation in the same way on all devices, with 64 lower-case hexadecimal digits.
   */
  sessionId: string;
  pinned: boolean;
  pinnedAt?: number;
  muted: boolean;
  /** When the conversation's notifications come back. Missing if they are muted without an end. */
  muteUntil?: number;
  /** When the newest message that the user has read was sent. */
  readWatermark: number;
  /** Grows with each change that is shared with other devices. 0 if there was none. */
  version: number;
  updatedAt: number;

  // The fields from here on are only kept on this device.
  hidden: boolean;
  deleted: boolean;
  draft?: ConversationDraft;
}

export const defaultPref = (sessionId: string): ConversationPref => ({
  sessionId,
  pinned: false,
  muted: false,
  readWatermark: 0,
  version: 0,
  updatedAt: 0,
  hidden: false,
  deleted: false,
});

/**
 * Fields shared with the user's other devices. Those of an inner list count as changed together, so
 * that a merge never combines one device's `muted` with another's `muteUntil`.
 */
const SYNCED = [['pinned', 'pinnedAt'], ['muted', 'muteUntil'], ['readWatermark']] as const;
export const SYNCED_FIELDS = SYNCED.flat();
export type SyncedField = (typeof SYNCED)[number][number];

export type SyncedPref = Pick<
  ConversationPref,
  SyncedField | 'sessionId' | 'version' | 'updatedAt'
>;

export const changedFields = (before: ConversationPref, after: ConversationPref): SyncedField[] =>
  SYNCED.filter((fields) => fields.some((field) => before[field] !== after[field])).flat();

export const isMutedNow = (
  { muted, muteUntil }: Pick<ConversationPref, 'muted' | 'muteUntil'>,
  now: number,
): boolean => muted && (muteUntil === undefined || now < muteUntil);

export const isVisible = ({ hidden, deleted }: ConversationPref): boolean => !hidden && !deleted;

export const hasDraft = ({ draft }: ConversationPref): boolean => !!draft?.text;

export function isSameDraft(
  a: ConversationDraft | undefined,
  b: ConversationDraft | undefined,
): boolean {
  if (!a || !b) return a === b;
  const mentions = (draft: ConversationDraft) => (draft.mentions ?? []).join('\0');
  return (
    a.text === b.text && a.replyToMessageId === b.replyToMessageId && mentions(a) === mentions(b)
  );
}

interface ListedPref {
  pref: ConversationPref;
  lastActiveAt: number;
}

/** Sorts pinned conversations first, newest pin on top, and the others by last activity. */
export function comparePrefForList(a: ListedPref, b: ListedPref): number {
  if (a.pref.pinned !== b.pref.pinned) return a.pref.pinned ? -1 : 1;
  const byPin = a.pref.pinned ? (b.pref.pinnedAt ?? 0) - (a.pref.pinnedAt ?? 0) : 0;
  return byPin || b.lastActiveAt - a.lastActiveAt;
}
