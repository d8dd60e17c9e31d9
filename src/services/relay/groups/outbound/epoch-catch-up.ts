import { GROUP_KEY_STEP } from '@/core/build-config';
import { CodedError, hasCode, logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { limitTime } from '@/lib/limit-time';
import { pause } from '@/lib/wait';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { MemberStatus } from '@/services/groups/requests/group-types';
import { knownEpoch } from '@/services/groups/requests/known-epochs';
import { isPhoneOffline } from '@/services/relay/lifecycle/net-phase';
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

/** The error of a text that can't be sent yet because this device has no key of the group. */
export const NO_KEY = 'ERR_NO_GROUP_KEY';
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
   * Whether this device has the key of the epoch, or can derive it from an older one. Fails with
   * `NO_KEY` if it has no key of the group at all: the one that arrives next may be old, and must
   * be checked, too.
   */
  isReached(epoch: number): Promise<boolean>;
  askForKey(epoch: number): void;
  /**
   * Called each time the user's text can't be sent because this device lacks the key of this epoch.
   * Tells the user so, and keeps trying to get the key.
   */
  noteMiss(epoch: number): void;
}

/**
 * What this device knows about a group's newest key:
 *
 *     unasked ... nothing; the next text asks the store
 *     asking .... texts wait for `answer`
 *     open ...... texts go out, until a newer epoch than `epoch` becomes known
 *     unsure .... the same, but the store hasn't answered, so there may be a newer key already
 *     silent .... a removed member may have this device's key; each text asks the store again
 *
 * `missed` is the epoch for whose key a text has already waited in vain. Later texts don't wait for
 * it again.
 */
type GroupState = { missed?: number | undefined } & (
  | { name: 'unasked' | 'silent' }
  | { name: 'asking'; answer: Promise<void> }
  | { name: 'open' | 'unsure'; epoch: number }
);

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
export function createEpochCatchUp(account: Pick<RunningAccount, 'sameAccount'>) {
  const states = new Map<string, GroupState>();
  /**
   * Asks about a group only after earlier questions about it have ended. Otherwise a text could be
   * sent before an earlier one that still waits for the new key.
   */
  const inTurn = createKeyedQueue();

  const stateOf = (groupId: string): GroupState => states.get(groupId) ?? { name: 'unasked' };

  /** Whether the next text has to ask the store which key is the newest. */
  function mustAsk(groupId: string): boolean {
    const state = stateOf(groupId);
    if (state.name === 'asking') return false;
    return !('epoch' in state) || knownEpoch(groupId) > state.epoch;
  }

  /**
   * Asks the store for the group's newest epoch, and waits for its key. Returns the state in which
   * texts may be sent, or fails if they may not.
   */
  async function look(groupId: string, store: GroupEpoch): Promise<GroupState> {
    let name: 'open' | 'unsure' = 'open';
    await inTime(store.read()).catch((error) => {
      if (hasCode(error, 'ERR_NOT_MEMBER')) throw error;
      logFailure('[group] epoch unknown:', { group: groupId.slice(0, 8) })(error);
      if (isPhoneOffline()) throw error;
      // The newest epoch that was known before counts.
      name = 'unsure';
    });
    const epoch = knownEpoch(groupId);
    if (!(await store.isReached(epoch))) await reach(groupId, epoch, store);
    return { name, epoch };
  }

  /**
   * Waits for the key of the group's newest epoch. Fails if it doesn't come and a removed member
   * may have the key that this device holds.
   */
  async function reach(groupId: string, epoch: number, store: GroupEpoch): Promise<void> {
    const members = await inTime(store.readMembers()).catch((error) => {
      if (hasCode(error, 'ERR_NOT_MEMBER')) throw error;
      logFailure('[group] members unknown:', { group: groupId.slice(0, 8) })(error);
    });
    if (await store.isReached(epoch)) return;
    if (stateOf(groupId).missed !== epoch) {
      states.set(groupId, { ...stateOf(groupId), missed: epoch });
      store.askForKey(epoch);
      for (let ms = 0; ms < KEY_MS; ms += POLL_MS) {
        await pause(POLL_MS);
        if (await store.isReached(epoch)) return;
      }
    }
    // If nobody was removed from the group, the text may be sent with the old key.
    if (members && !members.some(({ status }) => status === 'removed')) return;
    store.noteMiss(epoch);
    throw new CodedError(KEY_REPLACED, `[group] ${groupId} 群钥未就绪, epoch ${epoch}`);
  }

  function ask(groupId: string, store: GroupEpoch): Promise<void> {
    /** Ends the state "asking", unless the next text has to ask again in any case. */
    function end(next: GroupState): void {
      const state = stateOf(groupId);
      const isLatest = state.name === 'asking' && state.answer === answer;
      if (isLatest) states.set(groupId, { ...next, missed: state.missed });
    }
    const answer = inTurn(groupId, () => look(groupId, store)).then(end, (error) => {
      end({ name: hasCode(error, KEY_REPLACED) ? 'silent' : 'unasked' });
      throw error;
    });
    states.set(groupId, { name: 'asking', answer, missed: stateOf(groupId).missed });
    return answer;
  }

  const forget = (groupId: string): void => {
    states.set(groupId, { name: 'unasked', missed: stateOf(groupId).missed });
  };

  return {
    /**
     * Called before each text, edit or reaction that is sent to the group. Waits until this device
     * has the key of the group's newest known epoch. Fails in these cases:
     *
     * - The device has no key of the group, or only one that a removed member may have.
     * - This user is no longer a member of the group. The others would ignore the message.
     * - There is no network. The message would otherwise be sent later without this check.
     * - Another identity has signed in meanwhile.
     */
    async catchUp(session: DeviceSession, groupId: string, store: GroupEpoch): Promise<void> {
      // Without the build setting `GROUP_KEY_STEP`, the group's key stays the same when somebody
      // joins, although a new epoch begins. So the epoch doesn't tell whether this device lacks a
      // newer key, and texts don't wait for one.
      if (!GROUP_KEY_STEP) return;
      if (isPhoneOffline() || mustAsk(groupId)) await ask(groupId, store);
      else {
        const state = stateOf(groupId);
        if (state.name === 'asking') await state.answer;
      }
      if (!account.sameAccount(session)) throw new Error('group text account changed');
    },

    /**
     * Whether the store hasn't said yet which key of the group is the newest, although texts are
     * already sent.
     */
    isUnsure: (groupId: string): boolean => stateOf(groupId).name === 'unsure',

    /**
     * Handles the error of a text that couldn't be sent. The group may have a newer key by now, so
     * the next attempt first asks the store which key is current.
     */
    doubt: (groupId: string) => (error: unknown) => {
      forget(groupId);
      throw error;
    },

    forgetLooks(): void {
      for (const [groupId, { name }] of states) {
        // This user couldn't write to the group because its new key was missing. The next text that
        // they send waits for the key again: the sync after a reconnection may bring it.
        if (name === 'silent') states.delete(groupId);
        else forget(groupId);
      }
    },
  };
}

const inTime = <T>(answer: Promise<T>): Promise<T> =>
  limitTime(answer, LOOK_MS, () => new Error('no answer in time'));
