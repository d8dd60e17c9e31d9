import { serverTimeNow } from '@/core/server-time';

// A mute is stored as its end in server time. 0 means that there is no mute.

/** The end of a mute that lasts for ever. */
export const PERMANENT_UNTIL = Date.UTC(9999, 11, 31);

/** A mute that lasts longer than this counts as one for ever. */
const PERMANENT_MS = 100 * 365 * 86_400_000;

export interface Mutes {
  myMuteUntil: number | undefined;
  muteAllUntil: number | undefined;
  isOwner: boolean;
  now?: number;
}

/** Decides who may speak in a group. */
export function createGroupMuteRules(clock: () => number) {
  const isMuteActive = (until: number | undefined, now = clock()): boolean =>
    Boolean(until) && (until ?? 0) > now;

  return {
    isMuteActive,

    isPermanent: (until: number, now = clock()): boolean => until > 0 && until - now > PERMANENT_MS,

    /** Returns when a mute of this duration ends. A duration of 0 means for ever. */
    untilFromDuration: (ms: number, now = clock()): number =>
      ms <= 0 ? PERMANENT_UNTIL : now + ms,

    /** A mute of the whole group doesn't apply to its owner. */
    canSpeak: ({ myMuteUntil, muteAllUntil, isOwner, now = clock() }: Mutes): boolean =>
      !isMuteActive(myMuteUntil, now) && (isOwner || !isMuteActive(muteAllUntil, now)),
  };
}

export const { isPermanent, untilFromDuration, isMuteActive, canSpeak } =
  createGroupMuteRules(serverTimeNow);
