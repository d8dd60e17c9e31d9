import { serverTimeNow } from '@/core/server-time';
import { type Did, type DidHex, didHex, normalizeDid } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

const FIRST_DELAY_MS = 60_000;
const LONGEST_DELAY_MS = 3_600_000;
const OTHERS_AT_ONCE = 5;
/** Until the first others are asked. Each time it doubles. */
const OTHERS_DELAY_MS = 30_000;

interface Storage {
  get(key: string): Promise<unknown>;
  set(key: string, value: unknown): Promise<void>;
  remove(key: string): Promise<void>;
}

/** When somebody was asked last, and how long they are left alone. */
interface Asked {
  sentAt: number;
  delay: number;
}

type People = Partial<Record<DidHex, Asked>>;

/** By what was asked for: "current:" and the group's epoch, "current:join", or one epoch. */
type RetryState = Partial<Record<string, People>>;

interface Round {
  kind: string;
  targets: readonly Did[];
  /** Each of them is asked once, a few at a time, while none of the targets has answered. */
  others?: readonly Did[];
  /** Whether it still makes sense. */
  isWanted(): Promise<boolean>;
  /** False when nothing went out. */
  send(target: Did): Promise<boolean>;
  firstDelayMs?: number;
  longestDelayMs?: number;
}

/** Asks people for a group's key, each of them ever more rarely. That outlasts restarts. */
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
    /** Whether anybody was to be asked. */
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
        // An answer makes this device forget whom it has asked.
        const next = nextOf(others.map(didHex), state[kind] ?? {}, now());
        let wasTried = false;
        for (const target of new Set([...targets.map(didHex), ...next])) {
          const joining = kind.startsWith('current:') ? state['current:join']?.[target] : undefined;
          const last = state[kind]?.[target] ?? joining;
          const passed = last ? now() - last.sentAt : -1;
          if (last && passed >= 0 && passed < Math.min(last.delay, longestDelayMs)) continue;
          if (!(await isWanted())) break;

          wasTried = true;
          if (!(await send(normalizeDid(target)))) continue;
          const delay = Math.min(last ? 2 * last.delay : firstDelayMs, longestDelayMs);
          state[kind] = { ...state[kind], [target]: { sentAt: now(), delay } };
          await storage
            .set(keyOf(requester), state)
            .catch(logFailure('[group-key-requests] retry state write failed:'));
        }
        return wasTried;
      }),

    /** The key of an epoch is here, so that nobody has to be spared any more. */
    received: (requester: string, epoch: number): Promise<void> =>
      inTurn(keyOf(requester), async () => {
        const state = await read(keyOf(requester));
        const left = Object.entries(state).filter(
          ([kind]) => !kind.startsWith('current:') && kind !== `${epoch}`,
        );
        if (left.length > 0) await storage.set(keyOf(requester), Object.fromEntries(left));
        else await storage.remove(keyOf(requester));
      }),

    /** What was asked for during an earlier stay in the group says nothing. */
    rejoined: (requester: string): Promise<void> =>
      inTurn(keyOf(requester), () => storage.remove(keyOf(requester))).catch(
        logFailure('[group-key-requests] clear previous membership failed:'),
      ),
  };
}

/**
 * Ever more rarely: after a removal hundreds may lack the same key, which is on its way to them. And by
 * chance, so that those who can't be reached keep nobody from being asked.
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
