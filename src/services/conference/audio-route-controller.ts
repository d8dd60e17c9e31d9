import { messageOf } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { createSnapshot } from '@/lib/snapshot';
import { pause } from '@/lib/wait';

const API_TIMEOUT_MS = 2000;
const POLLS = 20;
const POLL_PAUSE_MS = 100;
/** How many readings in a row must name the new output before a switch counts. */
const POLLS_TO_CONFIRM = 2;

export interface AudioRouteSnapshot {
  /**
   * The output that was last chosen for the meeting's sound: "speaker", "earpiece" or "unknown".
   * The phone doesn't report which one really plays.
   */
  route: string;
  /** Whether the sound is just being switched to another output. */
  busy: boolean;
  /** Whether the route is known, so that the user may switch. */
  ready: boolean;
}

const STOPPED: AudioRouteSnapshot = { route: 'unknown', busy: false, ready: false };

export interface AudioRoutePort {
  read(): Promise<string>;
  /**
   * Calls the listener whenever the phone has switched the sound to another output. Returns the
   * function that stops that.
   */
  watch(listener: (route: string) => void): () => void;
  /** Asks for the loudspeaker or the earpiece. The platform may react late or not at all. */
  request(speakerOn: boolean, isActive: () => boolean): Promise<unknown>;
  log(event: string, context: Record<string, unknown>): void;
}

/**
 * Switches the sound between loudspeaker and earpiece. A switch counts only once `read` names the
 * new output:
 *
 *   stopped ── start ──► unknown ── first route ──► ready ── select ──► busy ──► ready
 *      ▲                                              any state ── stop ──┐
 *      └──────────────────────────────────────────────────────────────────┘
 *
 * Each start and stop begins a new generation, and results of an older one are ignored.
 */
export function createAudioRouteController({ sleep = pause } = {}) {
  const snapshot = createSnapshot(STOPPED);
  let port: AudioRoutePort | null = null;
  let unwatch: (() => void) | null = null;
  let generation = 0;
  let observations = 0;
  let lastRead = 0;

  const update = (patch: Partial<AudioRouteSnapshot>): void =>
    snapshot.set({ ...snapshot.get(), ...patch });

  const showRoute = (route: string): void => update({ route, ready: route !== 'unknown' });

  async function refresh(to: AudioRoutePort, own: number): Promise<void> {
    const observed = observations;
    const read = ++lastRead;
    const route = await bounded(to.read());
    // Ignores this route if the platform has reported a newer one or a later reading has begun.
    if (own === generation && observed === observations && read === lastRead) showRoute(route);
  }

  async function isConfirmed(
    to: AudioRoutePort,
    target: string,
    isActive: () => boolean,
  ): Promise<boolean> {
    const own = generation;
    let hits = 0;
    for (let poll = 0; poll < POLLS && isActive(); poll++) {
      await refresh(to, own);
      if (!isActive()) return false;
      hits = snapshot.get().route === target ? hits + 1 : 0;
      if (hits === POLLS_TO_CONFIRM) return true;
      await sleep(POLL_PAUSE_MS);
    }
    return false;
  }

  /** Reads the route again after a failed switch, because the switch may have worked after all. */
  async function lookAgain(to: AudioRoutePort, own: number): Promise<void> {
    try {
      await refresh(to, own);
    } catch (error) {
      to.log('read-failed', { error: messageOf(error) });
      if (own === generation) showRoute('unknown');
    }
  }

  function stop(): void {
    generation += 1;
    unwatch?.();
    unwatch = null;
    port = null;
    snapshot.set(STOPPED);
  }

  return {
    getSnapshot: snapshot.get,
    subscribe: snapshot.subscribe,
    stop,

    start(next: AudioRoutePort): void {
      stop();
      port = next;
      const own = generation;
      try {
        unwatch = next.watch((route) => {
          if (own !== generation) return;
          observations += 1;
          showRoute(route);
          next.log('observed', { actual: route });
        });
      } catch (error) {
        next.log('watch-failed', { error: messageOf(error) });
      }
      refresh(next, own).catch((error) => next.log('read-failed', { error: messageOf(error) }));
    },

    /**
     * Moves the sound to the loudspeaker or the earpiece. Resolves to whether that worked. Returns
     * false at once during another switch.
     */
    async select(speakerOn: boolean): Promise<boolean> {
      const { busy, ready } = snapshot.get();
      if (!port || busy || !ready) return false;

      const to = port;
      const own = generation;
      const target = speakerOn ? 'speaker' : 'earpiece';
      const actual = () => snapshot.get().route;
      let isWanted = true;
      const isActive = () => isWanted && own === generation;
      update({ busy: true });
      to.log('requested', { target, actual: actual() });
      try {
        await bounded(to.request(speakerOn, isActive));
        const confirmed = await isConfirmed(to, target, isActive);
        if (isActive()) to.log(confirmed ? 'confirmed' : 'timeout', { target, actual: actual() });
        return confirmed;
      } catch (error) {
        if (!isActive()) return false;
        isWanted = false;
        to.log('request-failed', { target, actual: actual(), error: messageOf(error) });
        await lookAgain(to, own);
        return false;
      } finally {
        isWanted = false;
        if (own === generation) update({ busy: false });
      }
    },
  };
}

const bounded = <T>(call: Promise<T>): Promise<T> =>
  limitTime(call, API_TIMEOUT_MS, () => new Error('AUDIO_ROUTE_API_TIMEOUT'));
