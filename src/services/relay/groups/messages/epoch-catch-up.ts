import { GROUP_KEY_STEP } from '@/core/build-config';
import { CodedError, hasCode, logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { createQueue } from '@/lib/queue';
import { pause } from '@/lib/wait';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { MemberStatus } from '@/services/groups/requests/group-types';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';

/**
 * How long the user's text to a group waits at most for each answer of the store: which key is the
 * newest, and who the members are.
 */
export const LOOK_MS = 5000;
/**
 * How long a text waits for the group's new key. After that it is sent with the old key. But if a
 * removed member may have the old key, the text fails, and the outbox sends it again when the new
 * key arrives.
 */
const KEY_MS = 15_000;
const POLL_MS = 500;

/**
 * The error of a text that can't be sent yet: the group has a newer key than this device, and a
 * removed member may have the older one.
 */
const KEY_REPLACED = 'ERR_GROUP_KEY_REPLACED';

interface GroupEpoch {
  /**
   * Asks the store for the number of the group's newest key, which `knownEpoch` returns afterwards.
   */
  read(): Promise<unknown>;
  /**
   * Asks the store for the group's members. The list shows whether somebody was removed. It also
   * shows when newcomers joined, which this device must know to derive the group's newer keys.
   * Members who were removed before this device's newest group key was made may be left out,
   * because they don't have that key.
   */
  readMembers(): Promise<readonly { status: MemberStatus }[]>;
  /**
   * Whether this device has the key of the epoch, or can derive it from an older one. Also true if
   * it has no key of the group at all, because sending then fails anyway.
   */
  isReached(epoch: number): Promise<boolean>;
  askForKey(epoch: number): void;
  /**
   * Called each time the user's text can't be sent because this device lacks the key of this epoch.
   * Tells the user so, and keeps trying to get the key.
   */
  noteMiss(epoch: number): void;
}

interface EpochCatchUpPorts {
  account: Pick<RunningAccount, 'sameAccount'>;
  /** The group's newest epoch, as named by its store's last answer or by its owner. */
  knownEpoch(groupId: string): number;
  isPhoneOffline(): boolean;
}

interface Group {
  /**
   * The request for the group's newest epoch, which all texts wait for before they are sent.
   * Undefined if the next text has to ask the store again.
   */
  look: Promise<void> | undefined;
  /**
   * The group's newest known epoch right after this device last asked the store for it. If a newer
   * one has become known since, the device asks again before it sends the user's next text.
   */
  seenEpoch: number;
  /**
   * The epoch for whose key one of the user's texts has already waited in vain. Texts that the user
   * sends later don't wait for it again.
   */
  awaitedEpoch: number | undefined;
  /**
   * Whether one of the user's texts couldn't be sent because this device lacked the group's new
   * key. False again after each reconnection.
   */
  isSilent: boolean;
  /**
   * Runs the checks for a newer group key one after another. Otherwise a text could be sent before
   * an earlier one that still waits for that key.
   */
  inTurn: ReturnType<typeof createQueue>;
}

export type EpochCatchUp = ReturnType<typeof createEpochCatchUp>;

/**
 * Makes sure that a text isn't encrypted with an old key. Members come and go while this device is
 * offline. So the device asks the store before it first sends to a group. It asks again after a
 * connection loss, after a failed text, and if it has heard of a newer epoch since:
 *
 *     somebody joined ........ the new key is derived from the held one and the list of members
 *     somebody was removed ... the text waits for the new key, however long that takes
 *
 * The store's answers aren't signed, so it could invent a removal. That only holds texts up while
 * the store says so: each attempt asks again, and the owner's device makes a new key when the store
 * tells it the same.
 */
export function createEpochCatchUp({ account, knownEpoch, isPhoneOffline }: EpochCatchUpPorts) {
  const groups = new Map<string, Group>();

  function groupOf(groupId: string): Group {
    const group = groups.get(groupId) ?? {
      ...{ look: undefined, seenEpoch: 0, awaitedEpoch: undefined, isSilent: false },
      inTurn: createQueue(),
    };
    groups.set(groupId, group);
    return group;
  }

  async function look(groupId: string, store: GroupEpoch): Promise<void> {
    let failure: unknown;
    await inTime(store.read()).catch((error) => {
      if (hasCode(error, 'ERR_NOT_MEMBER')) throw error;
      failure = error;
    });
    // If the store hasn't answered, the newest epoch that was known before counts.
    const epoch = knownEpoch(groupId);
    groupOf(groupId).seenEpoch = epoch;
    if (!(await store.isReached(epoch))) await reach(groupId, epoch, store);
    if (failure) throw failure;
  }

  /**
   * Waits for the key of the group's newest epoch. Fails if it doesn't come and a removed member
   * may have the key that this device holds.
   */
  async function reach(groupId: string, epoch: number, store: GroupEpoch): Promise<void> {
    const group = groupOf(groupId);
    const members = await inTime(store.readMembers()).catch((error) => {
      if (hasCode(error, 'ERR_NOT_MEMBER')) throw error;
      logFailure('[group] members unknown:', { group: groupId.slice(0, 8) })(error);
    });
    if (await store.isReached(epoch)) return;
    if (group.awaitedEpoch !== epoch) {
      group.awaitedEpoch = epoch;
      store.askForKey(epoch);
      for (let ms = 0; ms < KEY_MS; ms += POLL_MS) {
        await pause(POLL_MS);
        if (await store.isReached(epoch)) return;
      }
    }
    // If nobody was removed from the group, the text may be sent with the old key.
    if (members && !members.some(({ status }) => status === 'removed')) return;
    group.isSilent = true;
    store.noteMiss(epoch);
    throw new CodedError(KEY_REPLACED, `[group] ${groupId} 群钥未就绪, epoch ${epoch}`);
  }

  return {
    /**
     * Called before each text, edit or reaction that is sent to the group. Waits until this device
     * has the key of the group's newest known epoch. Fails in these cases:
     *
     * - The key doesn't come, and a removed member may have the older one.
     * - This user is no longer a member of the group. The others would ignore the message.
     * - There is no network. The message would otherwise be sent later without this check.
     * - Another identity has signed in meanwhile.
     */
    async catchUp(session: DeviceSession, groupId: string, store: GroupEpoch): Promise<void> {
      // Without the build setting `GROUP_KEY_STEP`, the group's key stays the same when somebody
      // joins, although a new epoch begins. So the epoch doesn't tell whether this device lacks a
      // newer key, and texts don't wait for one.
      if (!GROUP_KEY_STEP) return;
      const log = logFailure('[group] epoch unknown:', { group: groupId.slice(0, 8) });
      const group = groupOf(groupId);
      const isOffline = isPhoneOffline();
      const hasNews = knownEpoch(groupId) > group.seenEpoch;
      if (isOffline || hasNews) group.look = undefined;
      const unlessFutile = (error: unknown) => {
        const isFinal = hasCode(error, 'ERR_NOT_MEMBER') || hasCode(error, KEY_REPLACED);
        if (!isFinal && !isOffline) return log(error);
        // All texts to this group wait for `look`, which has failed. The next text that the user
        // sends asks the store again, because by then the user may be a member again, the key may
        // have arrived, or the phone may be online.
        group.look = undefined;
        throw error;
      };
      group.look ??= group.inTurn(() => look(groupId, store)).catch(unlessFutile);
      await group.look;
      if (!account.sameAccount(session)) throw new Error('group text account changed');
    },

    /**
     * Handles the error of a text that couldn't be sent. The group may have a newer key by now, so
     * the next attempt first asks the store which key is current.
     */
    doubt: (groupId: string) => (error: unknown) => {
      groupOf(groupId).look = undefined;
      throw error;
    },

    forgetLooks(): void {
      for (const group of groups.values()) {
        group.look = undefined;
        // This user couldn't write to the group because its new key was missing. The next text that
        // they send waits for the key again: the sync after a reconnection may bring it.
        if (group.isSilent) group.awaitedEpoch = undefined;
        group.isSilent = false;
      }
    },
  };
}

const inTime = <T>(answer: Promise<T>): Promise<T> =>
  limitTime(answer, LOOK_MS, () => new Error('no answer in time'));
