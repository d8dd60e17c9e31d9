import { serverTimeNow } from '@/core/server-time';

// Mutes end at a time of the server's clock; 0 stands for none.

/** Stands for "for ever". */
export const PERMANENT_UNTIL = Date.UTC(9999, 11, 31);

/** What is further away than a hundred years has no end. */
const PERMANENT_MS = 100 * 365 * 86_400_000;

export interface Mutes {
  myMuteUntil: number | undefined;
  /** Of the whole group. */
  muteAllUntil: number | undefined;
  isOwner: boolean;
  now?: number;
}

/** Who may speak in a group. */
export function createGroupMuteRules(clock: () => number) {
  const isMuteActive = (until: number | undefined, now = clock()): boolean =>
    Boolean(until) && (until ?? 0) > now;

  return {
    isMuteActive,

    isPermanent: (until: number, now = clock()): boolean => until > 0 && until - now > PERMANENT_MS,

    /** 0: for ever. */
    untilFromDuration: (ms: number, now = clock()): number =>
      ms <= 0 ? PERMANENT_UNTIL : now + ms,

    /** The mute of a whole group spares its owner. */
    canSpeak: ({ myMuteUntil, muteAllUntil, isOwner, now = clock() }: Mutes): boolean =>
      !isMuteActive(myMuteUntil, now) && (isOwner || !isMuteActive(muteAllUntil, now)),
  };
}

export const { isPermanent, untilFromDuration, isMuteActive, canSpeak } =
  createGroupMuteRules(serverTimeNow);
