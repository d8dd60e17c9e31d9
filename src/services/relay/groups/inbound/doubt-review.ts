import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { inParallel } from '@/lib/in-parallel';
import { createSharedRuns } from '@/lib/shared-runs';
import { pause } from '@/lib/wait';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import { createGroupDoubts } from './group-doubts';
import type { Doubt, GroupReader } from './intake';

/**
 * The pauses before the store is asked again about senders whose messages were left out of the chat
 * because it had said, for example, that they were muted. After the last pause, the group's next
 * pull starts another review.
 */
const PAUSES_MS = [0, 10_000, 30_000, 60_000, 60_000, 60_000, 60_000];
/**
 * A message is left out of the chat if the store says, for example, that its sender is muted. For
 * this long afterwards, the app often asks the store again, in case that was a lie. Later it asks
 * at most once in this time, because each question fetches the whole list of members.
 */
const REST_MS = 10 * 60_000;
const QUESTIONS_AT_ONCE = 16;

interface DoubtReviewPorts {
  account: Pick<RunningAccount, 'session' | 'sameAccount'>;
  /** Creates the reader that decrypts a group's messages. Null if they can't be decrypted now. */
  openReader(
    session: DeviceSession,
    groupId: string,
  ): Promise<{ reader: Pick<GroupReader, 'newPage' | 'isStillSaid'>; signPubHex?: string } | null>;
  /**
   * Fetches the group's messages from the store again, beginning before the first one that was left
   * out of the chat.
   */
  readAgain(groupId: string): Promise<unknown>;
}

/**
 * Finds out whether a group's store has lied. The store says who is a member, which account key
 * checks a sender's signature, who is muted, and which epoch has begun. If the app leaves a message
 * out of the chat because of such an answer, it notes a doubt, and asks the store again later:
 *
 *     the same answer ...... nothing happens, so a member who writes badly signed messages, or
 *                            writes while muted, costs the others only a few requests
 *     another answer ....... the group's messages since the first doubt are read again
 */
export function createDoubtReview({ account, openReader, readAgain }: DoubtReviewPorts) {
  const reviews = createSharedRuns<void>();
  /**
   * When the app last asked the store again about a group's doubts, for each identity and group.
   */
  const askedAt = new Map<string, number>();

  async function review(session: DeviceSession, groupId: string): Promise<void> {
    const group = groupId.slice(0, 8);
    const key = keyOf(session, groupId);
    for (const ms of PAUSES_MS) {
      await pause(ms);
      const open = account.sameAccount(session) ? await openReader(session, groupId) : null;
      if (!open) return;
      const doubts = await createGroupDoubts(session.did, groupId, open.signPubHex).list();
      const restsSince = serverTimeNow() - REST_MS;
      const isNew = doubts.some(({ at }) => at > restsSince);
      const isDue = isNew || (askedAt.get(key) ?? 0) <= restsSince;
      if (doubts.length === 0 || !isDue) return;
      askedAt.set(key, serverTimeNow());
      if (await hasLied(open.reader, doubts)) {
        await readAgain(groupId).catch(logFailure('[group] messages not read again:', { group }));
      }
    }
  }

  return async function reviewDoubts(groupId: string): Promise<void> {
    const session = account.session();
    if (!session) return;
    await reviews
      .run(keyOf(session, groupId), () => review(session, groupId))
      .catch(logFailure('[group] doubts not reviewed:', { group: groupId.slice(0, 8) }));
  };
}

const keyOf = ({ did }: DeviceSession, groupId: string): string => `${did}:${groupId}`;

/**
 * Asks the store again about the senders whose messages were left out of the chat, for example
 * whether they are still muted. Returns whether an answer has changed.
 */
async function hasLied(
  reader: Pick<GroupReader, 'newPage' | 'isStillSaid'>,
  doubts: readonly Doubt[],
): Promise<boolean> {
  let isFalse = false;
  reader.newPage();
  await inParallel(QUESTIONS_AT_ONCE, doubts, async (doubt) => {
    const log = logFailure('[group] store not asked about a sender:');
    if ((await reader.isStillSaid(doubt).catch(log)) === false) isFalse = true;
  });
  return isFalse;
}
