import { serverTimeNow } from '@/core/server-clock';

// A mute forbids somebody to write in a group. It is stored as the server time at which it ends. 0
// means that there is no mute.

/** Stored as the end of a mute that lasts for ever. */
export const PERMANENT_UNTIL = Date.UTC(9999, 11, 31);

/** A mute that lasts longer than this counts as one for ever. */
const PERMANENT_MS = 100 * 365 * 86_400_000;

export interface Mutes {
  myMuteUntil: number | undefined;
  muteAllUntil: number | undefined;
  isOwner: boolean;
  now?: number;
}

/** Decides who may write in a group. */
export function createGroupMuteRules(clock: () => number) {
  const isMuteActive = (until: number | undefined, now = clock()): boolean =>
    Boolean(until) && (until ?? 0) > now;

  return {
    isMuteActive,

    isPermanent: (until: number, now = clock()): boolean => until > 0 && until - now > PERMANENT_MS,

    /**
     * Returns until when a mute of this duration forbids writing. A duration of 0 means for ever.
     */
    untilFromDuration: (ms: number, now = clock()): number =>
      ms <= 0 ? PERMANENT_UNTIL : now + ms,

    /** A mute of the whole group doesn't apply to its owner. */
    canSpeak: ({ myMuteUntil, muteAllUntil, isOwner, now = clock() }: Mutes): boolean =>
      !isMuteActive(myMuteUntil, now) && (isOwner || !isMuteActive(muteAllUntil, now)),
  };
}

export const { isPermanent, untilFromDuration, isMuteActive, canSpeak } =
  createGroupMuteRules(serverTimeNow);
