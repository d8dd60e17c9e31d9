import type { Did } from '@/lib/did';

/** How many invites of one person are checked at once. */
const OF_ONE = 3;
/** How many invites of all people who aren't contacts are checked at once. */
const OF_STRANGERS = 10;

/**
 * Limits how many invites to calls and meetings are checked at once. Each check needs a connection
 * to a server that the inviter has chosen. If such servers never answer, hundreds of invites would
 * use up all connections that a browser allows, and nobody else's call could ring.
 */
export function createServerChecks(isKnown: (inviter: Did) => boolean) {
  const running = new Set<{ inviter: Did }>();

  return {
    /**
     * Begins the check of an invite. Returns the function to call at its end, or null if too many
     * are running.
     */
    takeServerCheck(inviter: Did): (() => void) | null {
      const inviters = Array.from(running, (check) => check.inviter);
      const strangers = inviters.filter((each) => !isKnown(each));
      const isTooMuch =
        inviters.filter((each) => each === inviter).length >= OF_ONE ||
        (!isKnown(inviter) && strangers.length >= OF_STRANGERS);
      if (isTooMuch) return null;
      const check = { inviter };
      running.add(check);
      return () => void running.delete(check);
    },
  };
}
