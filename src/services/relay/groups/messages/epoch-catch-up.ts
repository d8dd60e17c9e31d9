import { GROUP_KEY_STEP } from '@/core/build-config';
import { hasCode, logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { limitTime } from '@/lib/limit-time';
import { pause } from '@/lib/wait';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';

/** How long a text waits for the store's answer. */
export const LOOK_MS = 5000;
/**
 * How long a text waits for the new key after a removal. It waits once only, because the owner may
 * never have made the key.
 */
const KEY_MS = 15_000;
const POLL_MS = 500;

interface GroupEpoch {
  /** Asks the store for the epoch, and for the members too if this device is behind. */
  read(): Promise<number>;
  /** Whether this device has the epoch's key, or can derive it. */
  isReached(epoch: number): Promise<boolean>;
  askForKey(epoch: number): void;
}

interface EpochCatchUpPorts {
  account: Pick<RunningAccount, 'sameAccount'>;
  isPhoneOffline(): boolean;
}

export type EpochCatchUp = ReturnType<typeof createEpochCatchUp>;

/**
 * Makes sure that a text isn't sealed with an old key. Members come and go while this device is
 * offline. So the device asks the store before it first sends to a group. It asks again after a
 * connection loss, after a failed text, and if the relay's answer to a text names a newer epoch:
 *
 *     somebody joined ........ with the list of members, their key is derived from the held one
 *     somebody was removed ... the new key is on its way, and the text waits for it
 */
export function createEpochCatchUp({ account, isPhoneOffline }: EpochCatchUpPorts) {
  const looks = new Map<string, Promise<void>>();
  /** The epoch that the store last named for each group. */
  const seen = new Map<string, number>();
  /** The last epoch in each group for whose key a text has waited. */
  const awaited = new Map<string, number>();
  /** Texts of a group are sent in order. Otherwise a later text could overtake one that waits. */
  const inTurn = createKeyedQueue();

  async function look(groupId: string, { read, isReached, askForKey }: GroupEpoch): Promise<void> {
    const epoch = await limitTime(read(), LOOK_MS, () => new Error('no answer in time'));
    seen.set(groupId, epoch);
    if (awaited.get(groupId) === epoch || (await isReached(epoch))) return;
    awaited.set(groupId, epoch);
    askForKey(epoch);
    for (let ms = 0; ms < KEY_MS && !(await isReached(epoch)); ms += POLL_MS) await pause(POLL_MS);
  }

  return {
    /**
     * Waits until the group's current key is here. If that fails, the text is sent with the key
     * that is here, but with three exceptions. It fails if another identity has signed in
     * meanwhile. It fails if this identity was removed from the group, because members would ignore
     * the text. And it fails without a network, because the text would otherwise be sent unchecked
     * later.
     */
    async catchUp(session: DeviceSession, groupId: string, epoch: GroupEpoch): Promise<void> {
      // Without `GROUP_KEY_STEP`, newcomers are given the present key.
      if (!GROUP_KEY_STEP) return;
      const log = logFailure('[group] epoch unknown:', { group: groupId.slice(0, 8) });
      const isOffline = isPhoneOffline();
      if (isOffline) looks.delete(groupId);
      const unlessFutile = (error: unknown) => {
        if (!hasCode(error, 'ERR_NOT_MEMBER') && !isOffline) return log(error);
        // The next text has to look again, because the identity may be let in again, or the network
        // may return.
        looks.delete(groupId);
        throw error;
      };
      const looked =
        looks.get(groupId) ?? inTurn(groupId, () => look(groupId, epoch)).catch(unlessFutile);
      looks.set(groupId, looked);
      await looked;
      if (!account.sameAccount(session)) throw new Error('group text account changed');
    },

    /**
     * Notes the epoch that the store named in its answer to a text. That text is out already, but
     * the next one can wait for the key.
     */
    noteEpoch(groupId: string, epoch: number): void {
      if (epoch > (seen.get(groupId) ?? 0)) looks.delete(groupId);
    },

    /**
     * For a text that has failed. Much may change before the next attempt, so that one looks again.
     */
    doubt: (groupId: string) => (error: unknown) => {
      looks.delete(groupId);
      throw error;
    },

    forgetLooks: (): void => looks.clear(),
  };
}
