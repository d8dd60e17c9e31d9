import { GROUP_KEY_STEP } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-time';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { displayTime } from '@/services/chat/display-time';
import type { KeyUpdate, Message } from '@/services/wire/relay-codec';
import type { MemberPorts } from './as-member';
import type { PrivacyKeyRequests } from './key-requests';
import type { KeyUpkeep } from './key-upkeep';

/** Whoever still waits has mostly asked again since. An older request is left to the owner. */
const LONGEST_AGE_MS = 150_000;
const PAUSE_MS = 20_000;
const SHORTEST_WAIT_MS = 1000;
const RANDOM_WAIT_MS = 3000;
const MOST_REMEMBERED = 512;

interface KeyAnswersPorts extends MemberPorts {
  requests: Pick<PrivacyKeyRequests, 'isOwnRequest'>;
  upkeep: Pick<KeyUpkeep, 'distribute' | 'noteGivenKey' | 'noteLateAsker'>;
  /** From 0 to 1. */
  random?: () => number;
}

/**
 * Answers members of private groups who ask for keys. The owner does so at once, or with the next sync
 * when the request is old. All others wait for a while, each for another, and leave it to whoever was
 * first.
 */
export function createPrivacyKeyAnswers({
  account,
  groupStore,
  requests,
  upkeep,
  random = Math.random,
}: KeyAnswersPorts) {
  const answered = new Set<string>();
  const givenAt = new Map<string, number>();
  const updateSeenAt = new Map<string, number>();

  async function answer(groupId: string, signPub: string): Promise<void> {
    const session = account.session();
    const isOwner = groupStore.getMyGroup(groupId)?.role === 'owner';
    if (!isOwner && !GROUP_KEY_STEP) return;
    if (!isOwner) {
      const heardAt = serverTimeNow();
      await pause(SHORTEST_WAIT_MS + random() * RANDOM_WAIT_MS);
      const seenAt = updateSeenAt.get(groupId) ?? Number.NEGATIVE_INFINITY;
      if (seenAt >= heardAt || !account.sameAccount(session)) return;
    }
    const key = `${session?.did}:${groupId}:${signPub}`;
    const last = givenAt.get(key) ?? Number.NEGATIVE_INFINITY;
    if (serverTimeNow() - last < PAUSE_MS) return;
    if (!(await upkeep.distribute(groupId, { signPub }))) return;
    givenAt.set(key, serverTimeNow());
    forgetOldest(givenAt);
  }

  return {
    noteKeyUpdate: (groupId: string): void => void updateSeenAt.set(groupId, serverTimeNow()),

    /** From the store, which keeps only what members sent. It may answer a request before it. */
    noteStoredKeyUpdate(groupId: string, update: KeyUpdate): void {
      updateSeenAt.set(groupId, serverTimeNow());
      upkeep.noteGivenKey(groupId, update);
    },

    /** Each request once, live or from the store. */
    answerPrivacyKeyReq(
      message: Message,
      { gid, signPubHex }: { gid: string; signPubHex: string },
      isLive: boolean,
    ): void {
      const seq = message.messageId?.senderSeq ?? 0;
      const request = `${gid}:${signPubHex}:${seq}`;
      const isOld = !isLive && serverTimeNow() - displayTime(message) > LONGEST_AGE_MS;
      if (answered.has(request) || requests.isOwnRequest(signPubHex, seq)) return;
      if (isOld) {
        upkeep.noteLateAsker(gid, signPubHex);
        return;
      }
      answered.add(request);
      forgetOldest(answered);
      answer(gid, signPubHex).catch((error) => {
        logFailure('[privacy] key reply failed:')(error);
        upkeep.noteLateAsker(gid, signPubHex);
      });
    },

    forgetAnswers(): void {
      for (const notes of [answered, givenAt, updateSeenAt]) notes.clear();
    },
  };
}

function forgetOldest(notes: Set<string> | Map<string, number>): void {
  const [oldest] = notes.keys();
  if (notes.size > MOST_REMEMBERED && oldest !== undefined) notes.delete(oldest);
}
