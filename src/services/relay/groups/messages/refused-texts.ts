import { hasCode, logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { createSharedRuns } from '@/lib/shared-runs';
import { pause } from '@/lib/wait';
import type { MessageOrder } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import { DEVICE_REMOVED } from '@/services/relay/outbound/send-targets';

interface RefusedTextsPorts {
  account: Pick<RunningAccount, 'sameAccount'>;
  /** Asks the store, and fails for whoever may not speak. */
  requireVoice(groupId: string): Promise<void>;
  /** Those of the texts that the store doesn't have. */
  findMissing(
    session: DeviceSession,
    groupId: string,
    texts: readonly MessageOrder[],
  ): Promise<readonly MessageOrder[]>;
  /** Whether the store has a text for sure. */
  isStored(session: DeviceSession, groupId: string, text: MessageOrder): Promise<boolean>;
}

interface OutgoingText {
  order: MessageOrder;
  /** An earlier attempt may have got it out, although it failed or the app ended. */
  isRepeated: boolean;
  publish(): Promise<unknown>;
}

const REFUSALS = ['ERR_GROUP_MUTED', 'ERR_NOT_MEMBER', DEVICE_REMOVED];
/** Between questions that nobody answers. */
const PAUSE_MS = { first: 1000, longest: 15_000 };
/** A store that hangs holds up no repeated text for longer. */
const LOOK_MS = 3000;

/**
 * The relay takes what anybody writes to a group. Whoever was muted or removed a moment ago isn't heard
 * there, and their phone doesn't know yet. So the store is asked once a text is out, and only its tick
 * waits for that:
 *
 *     may speak .......................... sent
 *     may not, but the store has it ...... sent: it was in time
 *     may not, and nobody knows of it .... refused
 *     no answer .......................... asked again; after a restart the outbox does so
 */
export function createRefusedTexts(ports: RefusedTextsPorts) {
  const { account, requireVoice, findMissing, isStored } = ports;
  const questions = createSharedRuns<void>();
  const next = createSharedRuns<void>();

  /** An answer says nothing of texts that left after its question. They share the one that follows. */
  const askAfresh = (groupId: string): Promise<void> =>
    next.run(groupId, async () => {
      await questions.get(groupId)?.catch(() => {});
      next.forget(groupId);
      return questions.run(groupId, () => requireVoice(groupId));
    });

  async function ask(session: DeviceSession, groupId: string, text: MessageOrder): Promise<void> {
    await askAfresh(groupId).catch(async (error) => {
      if (!isRefusal(error)) throw error;
      const missing = await findMissing(session, groupId, [text]);
      if (missing.length > 0) throw error;
    });
  }

  async function waitForAnswer(session: DeviceSession, groupId: string, text: MessageOrder) {
    for (let ms = PAUSE_MS.first; ; ms = Math.min(2 * ms, PAUSE_MS.longest)) {
      // Nobody is asked about the next identity in place of this one.
      if (!account.sameAccount(session)) throw new Error('group text account changed');
      const failure = await ask(session, groupId, text).then(() => null, Object);
      if (!failure) return;
      if (isRefusal(failure)) throw failure;
      logFailure('[group] nobody tells yet whether a text was heard:')(failure);
      await pause(ms);
    }
  }

  /** Publishes a text, and lasts until the store has answered. Fails if it was refused. */
  return async function publishHeard(
    session: DeviceSession,
    groupId: string,
    { order, isRepeated, publish }: OutgoingText,
  ): Promise<void> {
    // Sealed anew it would be another message to the store, and closed phones would ring twice.
    const look = () =>
      limitTime(isStored(session, groupId, order), LOOK_MS, () => new Error('late'));
    const log = logFailure('[group] nobody tells whether a text was out already:');
    if (isRepeated && (await look().catch(log))) return;
    await publish();
    await waitForAnswer(session, groupId, order);
  };
}

const isRefusal = (error: unknown): boolean => REFUSALS.some((code) => hasCode(error, code));
