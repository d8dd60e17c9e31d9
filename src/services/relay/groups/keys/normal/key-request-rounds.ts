import { serverTimeNow } from '@/core/server-clock';
import { canonicalDid, type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

const FIRST_DELAY_MS = 60_000;
const LONGEST_DELAY_MS = 3_600_000;
const OTHERS_AT_ONCE = 5;
/**
 * How long to wait before more members are asked for a key than the first few. The delay doubles
 * with each round.
 */
const OTHERS_DELAY_MS = 30_000;

interface Storage {
  get(key: string): Promise<unknown>;
  set(key: string, value: unknown): Promise<void>;
  remove(key: string): Promise<void>;
}

/** When a person was last asked for a group's key, and how long to wait before asking again. */
interface Asked {
  sentAt: number;
  delay: number;
}

type People = Partial<Record<DidHex, Asked>>;

/**
 * Who was asked for which key: the current one ("current:" and its epoch), the first one after
 * joining ("current:join"), or that of an older epoch.
 */
type RetryState = Partial<Record<string, People>>;

interface Round {
  kind: string;
  targets: readonly Did[];
  /**
   * More people to ask if nobody in `targets` answers. Each of them is asked once, a few at a time.
   */
  others?: readonly Did[];
  /** Whether the key is still needed. */
  isWanted(): Promise<boolean>;
  /** Asks one person for the key. False if no message was sent. */
  send(target: Did): Promise<boolean>;
  firstDelayMs?: number;
  longestDelayMs?: number;
}

/**
 * Asks people for a group's key, and each person less and less often. The pauses survive restarts.
 */
export function createKeyRequestRounds(
  storage: Storage = { get: kvGet, set: kvSet, remove: kvRemove },
  now: () => number = serverTimeNow,
) {
  const inTurn = createKeyedQueue();

  const read = async (key: string): Promise<RetryState> =>
    Object(
      (await storage.get(key).catch(logFailure('[group-key-requests] retry state read failed:'))) ??
        {},
    );

  return {
    /**
     * Asks `targets` and some of `others` for a key of the group, except those who were asked
     * recently. Returns whether it tried to ask anybody.
     */
    round: (
      requester: string,
      {
        kind,
        targets,
        others = [],
        isWanted,
        send,
        firstDelayMs = FIRST_DELAY_MS,
        longestDelayMs = LONGEST_DELAY_MS,
      }: Round,
    ): Promise<boolean> =>
      inTurn(keyOf(requester), async () => {
        const state = await read(keyOf(requester));
        // `state[kind]` lists the people who were asked in vain: `received` deletes it when the key
        // arrives.
        const next = nextOf(others.map(didHex), state[kind] ?? {}, now());
        let wasTried = false;
        for (const target of new Set([...targets.map(didHex), ...next])) {
          const joining = kind.startsWith('current:') ? state['current:join']?.[target] : undefined;
          const last = state[kind]?.[target] ?? joining;
          const passed = last ? now() - last.sentAt : -1;
          if (last && passed >= 0 && passed < Math.min(last.delay, longestDelayMs)) continue;
          if (!(await isWanted())) break;

          wasTried = true;
          if (!(await send(canonicalDid(target)))) continue;
          const delay = Math.min(last ? 2 * last.delay : firstDelayMs, longestDelayMs);
          state[kind] = { ...state[kind], [target]: { sentAt: now(), delay } };
          await storage
            .set(keyOf(requester), state)
            .catch(logFailure('[group-key-requests] retry state write failed:'));
        }
        return wasTried;
      }),

    /**
     * Forgets who was asked for the key of this epoch, which has arrived. Also forgets who was
     * asked for the current key: if it is still missing, they can be asked again at once.
     */
    received: (requester: string, epoch: number): Promise<void> =>
      inTurn(keyOf(requester), async () => {
        const state = await read(keyOf(requester));
        const left = Object.entries(state).filter(
          ([kind]) => !kind.startsWith('current:') && kind !== `${epoch}`,
        );
        if (left.length > 0) await storage.set(keyOf(requester), Object.fromEntries(left));
        else await storage.remove(keyOf(requester));
      }),

    /**
     * Forgets whom this device asked for the group's keys before the user left the group and came
     * back.
     */
    rejoined: (requester: string): Promise<void> =>
      inTurn(keyOf(requester), () => storage.remove(keyOf(requester))).catch(
        logFailure('[group-key-requests] clear previous membership failed:'),
      ),
  };
}

/**
 * Chooses the members to ask for the key next. The rounds get rarer, because after a removal
 * hundreds of members may lack a key that is already on its way. The choice is random, so that it
 * isn't always the same offline members who are asked first.
 */
function nextOf(others: readonly DidHex[], asked: People, now: number): DidHex[] {
  const left = others.filter((other) => !asked[other]);
  const rounds = Math.floor((others.length - left.length) / OTHERS_AT_ONCE);
  const since = Math.min(...Object.values(asked).flatMap((each) => each?.sentAt ?? []));
  if (now - since < OTHERS_DELAY_MS * 2 ** rounds) return [];
  const start = Math.floor(Math.random() * left.length);
  return [...left.slice(start), ...left.slice(0, start)].slice(0, OTHERS_AT_ONCE);
}

const keyOf = (requester: string): string => `gkrecover.requests.v1.${requester}`;
