import { chatKv, type MessageDeps } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { type HlcStamp, hlcCompare, hlcReceive, hlcSendLocal } from './addresses';

interface SeqHlcPorts {
  kv(): Pick<MessageDeps['kv'], 'get' | 'set'>;
  now?(): number;
}

/**
 * Gives out the sequence numbers of this device and the clocks of conversations. They are kept
 * after restarts and sign-outs, because a device id and a number name a message for ever.
 */
export function createSeqHlc({ kv, now = serverTimeNow }: SeqHlcPorts) {
  const advanceSeq = forwardOnly('chat.seq.v1.', readSeq, (a, b) => a - b);
  const advanceHlc = forwardOnly('chat.hlc.v1.', readStamp, hlcCompare);

  /**
   * Stores values that can only grow, one for each key. Changes of a value run one after the other.
   * If it can't be saved, the value in memory is used.
   */
  function forwardOnly<T>(
    prefix: string,
    read: (stored: unknown) => T,
    compare: (a: T, b: T) => number,
  ) {
    const entries = new Map<
      string,
      { run: ReturnType<typeof createQueue>; latest: T; saved?: T }
    >();

    /**
     * Changes the number or clock with this key, and saves it. `past` comes from a received
     * message: if the saved one is already higher, the change is only kept in memory, which avoids
     * a write.
     */
    return function advance(key: string, next: (latest: T) => T, past?: T): Promise<T> {
      const entry = entries.get(key) ?? { run: createQueue(), latest: read(null) };
      entries.set(key, entry);
      return entry.run(async () => {
        if (past && entry.saved && compare(entry.saved, past) > 0) {
          entry.latest = next(entry.latest);
          return entry.latest;
        }
        const { stored, mayWrite } = await load(prefix + key);
        const kept = read(stored);
        entry.latest = next(compare(kept, entry.latest) > 0 ? kept : entry.latest);
        if (mayWrite && (await save(prefix + key, entry.latest))) entry.saved = entry.latest;
        return entry.latest;
      });
    };
  }

  /**
   * Reads a saved number or clock. If that fails, it may be higher than the one in memory and must
   * not be overwritten, unless it is damaged.
   */
  async function load(key: string): Promise<{ stored: unknown; mayWrite: boolean }> {
    try {
      return { stored: await kv().get(key), mayWrite: true };
    } catch (error) {
      const damaged = error instanceof SyntaxError;
      return { stored: null, mayWrite: damaged };
    }
  }

  /** Saves a value. Resolves to true, or to undefined if that failed. */
  const save = (key: string, value: unknown): Promise<unknown> =>
    kv()
      .set(key, value)
      .then(() => true, logFailure('[seq-hlc] 保存失败:'));

  return {
    /**
     * The number of the next message. `counter` is this device's id in hex or, for a private group,
     * a `pseudonymCounter`.
     *
     * Each number is above the server time, because the last one that this device knows may be too
     * low. The user's other devices also use the counter of a private group, and a loss of power or
     * a backup can take a browser's data back to an earlier state. If this device used numbers
     * twice, others would take its new handshake for an old one, and go on using keys that it has
     * lost.
     */
    nextSeq: (counter: string): Promise<number> =>
      advanceSeq(counter, (seq) => Math.max(seq, now()) + 1),

    /**
     * Skips the numbers up to `taken`, because another device of this user has used them. In a
     * private group, all devices of a user share one counter.
     */
    passSeq: (counter: string, taken: number): Promise<number> =>
      advanceSeq(counter, (seq) => Math.max(seq, taken), taken - 1),

    /**
     * The clock of the next message in a conversation. `now` is the server time, which the message
     * also has as its `timestamp`.
     */
    advanceSendHlc: (addressHex: string, now: number): Promise<HlcStamp> =>
      advanceHlc(addressHex, (stamp) => hlcSendLocal(stamp, now)),

    advanceRecvHlc: (
      addressHex: string,
      remoteL: number,
      remoteC: number,
      now: number,
    ): Promise<HlcStamp> =>
      advanceHlc(addressHex, (stamp) => hlcReceive(stamp, remoteL, remoteC, now), {
        l: remoteL,
        c: remoteC,
      }),
  };
}

/**
 * The name of the counter for this user's messages to a private group. All their devices share it.
 */
export const pseudonymCounter = (did: Did, signPubHex: string): string =>
  `${bodyOf(did)}.${signPubHex}`;

const readSeq = (stored: unknown): number => (isCount(stored) ? stored : 0);

function readStamp(stored: unknown): HlcStamp {
  const { l, c } = Object(stored) as Record<string, unknown>;
  return isCount(l) && isCount(c) ? { l, c } : { l: 0, c: 0 };
}

const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0;

export const { nextSeq, passSeq, advanceSendHlc, advanceRecvHlc } = createSeqHlc({ kv: chatKv });
