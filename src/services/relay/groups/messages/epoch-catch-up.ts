import { GROUP_KEY_STEP } from '@/core/build-config';
import { hasCode, logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { limitTime } from '@/lib/limit-time';
import { pause } from '@/lib/wait';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';

/** A store that hangs holds up no text for longer. */
export const LOOK_MS = 5000;
/** Nor does the key of a removal, and only once: its owner may never have made it. */
const KEY_MS = 15_000;
const POLL_MS = 500;

interface GroupEpoch {
  /** Asks the store for it, and for the members if this device is behind. */
  read(): Promise<number>;
  /** Whether the key of the epoch is here, or can be derived. */
  isReached(epoch: number): Promise<boolean>;
  askForKey(epoch: number): void;
}

interface EpochCatchUpPorts {
  account: Pick<RunningAccount, 'sameAccount'>;
  isPhoneOffline(): boolean;
}

export type EpochCatchUp = ReturnType<typeof createEpochCatchUp>;

/**
 * People come and go while this device has no line, and the newest key that it knows may be an old one.
 * So it looks before it first says something in a group, and again after an outage, when a text didn't get
 * through, or when the answer to one names an epoch that is newer than the last look:
 *
 *     somebody joined ........ with the members, their key follows from the held one
 *     somebody was removed ... the new key is on its way, and the text waits for it
 */
export function createEpochCatchUp({ account, isPhoneOffline }: EpochCatchUpPorts) {
  const looks = new Map<string, Promise<void>>();
  /** The epoch that the last look has found, by group. */
  const seen = new Map<string, number>();
  /** The last epoch whose key was waited for, by group. */
  const awaited = new Map<string, number>();
  /** Or what is written later would overtake a text that waits. */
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
     * Whatever fails, a text goes out with the key that is here, but never in the name of somebody who
     * has signed in meanwhile. It fails for whoever was removed unheard: the relay takes what they write,
     * but no member does. Without a network it fails, too, or it would go out unlooked once there is one.
     */
    async catchUp(session: DeviceSession, groupId: string, epoch: GroupEpoch): Promise<void> {
      // Without steps, newcomers are given the present key.
      if (!GROUP_KEY_STEP) return;
      const log = logFailure('[group] epoch unknown:', { group: groupId.slice(0, 8) });
      const isOffline = isPhoneOffline();
      if (isOffline) looks.delete(groupId);
      const unlessFutile = (error: unknown) => {
        if (!hasCode(error, 'ERR_NOT_MEMBER') && !isOffline) return log(error);
        // They may be let in again, or the network come back.
        looks.delete(groupId);
        throw error;
      };
      const looked =
        looks.get(groupId) ?? inTurn(groupId, () => look(groupId, epoch)).catch(unlessFutile);
      looks.set(groupId, looked);
      await looked;
      if (!account.sameAccount(session)) throw new Error('group text account changed');
    },

    /** The store has named the present epoch, too late for what is out. */
    noteEpoch(groupId: string, epoch: number): void {
      if (epoch > (seen.get(groupId) ?? 0)) looks.delete(groupId);
    },

    /** For a text that fails: much may have changed by the next attempt. */
    doubt: (groupId: string) => (error: unknown) => {
      looks.delete(groupId);
      throw error;
    },

    forgetLooks: (): void => looks.clear(),
  };
}
