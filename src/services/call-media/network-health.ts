/** How often a meeting's connection to its server, and its sound and video, are checked. */
export const CALL_HEARTBEAT_MS = 2000;
/**
 * A device gives up a meeting after this long without sound and video. It also gives up after this
 * long without a connection to the meeting's server, unless sound and video still work.
 */
export const CALL_LOSS_TIMEOUT_MS = 20_000;
/** How long a connection's quality must be poor before it counts as weak, because it flickers. */
export const CALL_POOR_HOLD_MS = 5000;
export const CALL_HEALTHY_HOLD_MS = 4001;

export interface CallNetworkHealth {
  selfWeak: boolean;
  peerWeak: boolean;
  peerLost: boolean;
}

export const HEALTHY_CALL: CallNetworkHealth = {
  selfWeak: false,
  peerWeak: false,
  peerLost: false,
};

export type CallNetworkHealthFilter = ReturnType<typeof createCallNetworkHealthFilter>;

/** Judges the connections of both sides. `now` is in milliseconds of a monotonic clock. */
export function createCallNetworkHealthFilter() {
  const self = createQualityHold();
  const peer = createQualityHold();

  return {
    update(
      selfQuality: string | undefined,
      peerQuality: string | undefined,
      isPeerConnected: boolean | undefined,
      now: number,
    ): CallNetworkHealth {
      const peerLost = peerQuality === 'lost' || isPeerConnected === false;
      return {
        selfWeak: self.update(selfQuality, now),
        peerWeak: peer.update(peerLost ? 'lost' : peerQuality, now),
        peerLost,
      };
    },

    /** When `update` will change its result without new data, in milliseconds from now. */
    nextDelay(now: number): number | undefined {
      const next = Math.min(self.deadline(), peer.deadline());
      return next === Number.POSITIVE_INFINITY ? undefined : Math.max(1, Math.ceil(next - now));
    },
  };
}

/**
 * Decides when one side's connection counts as weak. "lost" counts at once, other changes only
 * after they have lasted for some seconds.
 */
function createQualityHold() {
  let weak = false;
  let candidate: { weak: boolean; dueAt: number } | null = null;

  return {
    update(quality: string | undefined, now: number): boolean {
      const seemsWeak = quality === 'poor';
      const isKnown = seemsWeak || quality === 'good' || quality === 'excellent';

      if (quality === 'lost') weak = true;
      if (!isKnown || seemsWeak === weak) {
        candidate = null;
        return weak;
      }

      candidate ??= {
        weak: seemsWeak,
        dueAt: now + (seemsWeak ? CALL_POOR_HOLD_MS : CALL_HEALTHY_HOLD_MS),
      };
      if (now >= candidate.dueAt) {
        weak = candidate.weak;
        candidate = null;
      }
      return weak;
    },

    deadline: (): number => candidate?.dueAt ?? Number.POSITIVE_INFINITY,
  };
}
