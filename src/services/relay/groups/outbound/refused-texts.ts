import { hasCode, logFailure } from '@/lib/errors';
import { createFreshRuns } from '@/lib/fresh-runs';
import { limitTime } from '@/lib/limit-time';
import { pause } from '@/lib/wait';
import type { MessageOrder } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import { DEVICE_REMOVED } from '@/services/relay/outbound/send-targets';
import { findMissing, isStored } from './group-store-search';

export interface RefusedTextsPorts {
  account: Pick<RunningAccount, 'sameAccount'>;
  /** Asks the store whether this user may write in the group. Fails if not. */
  requireVoice(groupId: string): Promise<void>;
  /** The epoch of the key with which the next text to the group is encrypted. */
  sealingEpoch(groupId: string): Promise<number>;
}

export interface OutgoingText {
  order: MessageOrder;
  /**
   * Whether this is another attempt to send the text. The first one may have reached the relay,
   * even if it failed or the app ended.
   */
  isRepeated: boolean;
  publish(): Promise<unknown>;
}

const REFUSALS = ['ERR_GROUP_MUTED', 'ERR_NOT_MEMBER', DEVICE_REMOVED];
/**
 * While the store doesn't answer whether this user may write in a group, it is asked again after
 * these pauses.
 */
const PAUSE_MS = { first: 1000, longest: 15_000 };
/**
 * How long a text that is sent again waits for the store to say whether it has the text already.
 */
const LOOK_MS = 3000;

/**
 * Finds out whether a text that was sent to a group really counts. The relay takes what anybody
 * writes. If this user was muted or removed a moment ago, their phone doesn't know yet, and no
 * member shows the text. So the store is asked after the text was sent. Only the tick next to the
 * text waits for the answer:
 *
 *     may speak .......................... sent
 *     may not, but the store has it ...... sent: it was in time
 *     may not, and the store lacks it .... refused
 *     no answer .......................... asked again; after a restart the outbox does so
 */
export function createRefusedTexts({ account, requireVoice, sealingEpoch }: RefusedTextsPorts) {
  const askAfresh = createFreshRuns<void>();

  async function ask(session: DeviceSession, groupId: string, text: MessageOrder): Promise<void> {
    await askAfresh(groupId, () => requireVoice(groupId)).catch(async (error) => {
      if (!isRefusal(error)) throw error;
      const missing = await findMissing(session, groupId, [text]);
      if (missing.length > 0) throw error;
    });
  }

  async function waitForAnswer(session: DeviceSession, groupId: string, text: MessageOrder) {
    for (let ms = PAUSE_MS.first; ; ms = Math.min(2 * ms, PAUSE_MS.longest)) {
      // Stops if another identity has signed in, because the store must not be asked in its name.
      if (!account.sameAccount(session)) throw new Error('group text account changed');
      const failure = await ask(session, groupId, text).then(() => null, Object);
      if (!failure) return;
      if (isRefusal(failure)) throw failure;
      logFailure('[group] store not asked yet whether it accepted a text:')(failure);
      await pause(ms);
    }
  }

  /** Publishes a text, and resolves when the store has answered. Fails if the text was refused. */
  return async function publishHeard(
    session: DeviceSession,
    groupId: string,
    { order, isRepeated, publish }: OutgoingText,
  ): Promise<void> {
    // An earlier attempt may have brought the text to the store. Sent again, it would be a new
    // message there, and phones would get a second notification.
    const checkStore = async () => isStored(session, groupId, order, await sealingEpoch(groupId));
    const log = logFailure('[group] store not asked whether it has the text:');
    const late = () => new Error('late');
    if (isRepeated && (await limitTime(checkStore(), LOOK_MS, late).catch(log))) return;
    await publish();
    await waitForAnswer(session, groupId, order);
  };
}

const isRefusal = (error: unknown): boolean => REFUSALS.some((code) => hasCode(error, code));
