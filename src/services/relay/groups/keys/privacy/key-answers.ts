import { bytesToHex } from '@noble/hashes/utils.js';
import { GROUP_KEY_STEP } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { displayTime } from '@/services/chat/display-time';
import { getGk, getGroupOwnerAnon } from '@/services/groups/privacy/privacy-gk';
import type { KeyUpdate, Message } from '@/services/wire/relay-codec';
import type { MemberPorts } from './as-member';
import type { PrivacyKeyRequests } from './key-requests';
import type { KeyUpkeep } from './key-upkeep';

/**
 * Requests for keys that are older than this aren't answered at once. The owner answers them later,
 * other members never, because those who still need a key ask again.
 */
const LONGEST_AGE_MS = 150_000;
/**
 * The shortest time between two answers to the same member. If they ask again sooner, their request
 * waits: they still lack a key, which this device may have got only after its last answer.
 */
const PAUSE_MS = 20_000;
const SHORTEST_WAIT_MS = 1000;
const RANDOM_WAIT_MS = 3000;
const MOST_REMEMBERED = 512;
/**
 * How many members answer a request. One of them may send a false key, which then doesn't stay the
 * only one.
 */
const ENOUGH_ANSWERS = 2;

interface KeyAnswersPorts extends MemberPorts {
  requests: Pick<PrivacyKeyRequests, 'isOwnRequest'>;
  upkeep: Pick<KeyUpkeep, 'distribute' | 'keepPrivacyKeys' | 'noteGivenKey' | 'noteLateAsker'>;
}

/**
 * Answers members of private groups who ask for keys. The owner answers at once, but old requests
 * all together at the end of a sync. So do the asking member's other devices. Everybody else waits
 * for a random time, and does nothing if the owner or two members have answered by then.
 */
export function createPrivacyKeyAnswers({
  account,
  groupStore,
  requests,
  upkeep,
}: KeyAnswersPorts) {
  const answered = new Set<string>();
  const givenAt = new Map<string, number>();
  /** When each member has last sent keys in a group, by group id and the member's device id. */
  const seenAnswers = new Map<string, Map<string, number>>();

  function noteAnswer(groupId: string, deviceId: string): void {
    const answers = seenAnswers.get(groupId) ?? new Map<string, number>();
    seenAnswers.set(groupId, answers.set(deviceId, serverTimeNow()));
    forgetOldest(answers);
  }

  /**
   * Whether the owner or enough members have sent keys in the group since this time. Those that the
   * asking member has sent don't count.
   */
  async function isAnswered(
    did: Did,
    groupId: string,
    asker: string,
    since: number,
  ): Promise<boolean> {
    const owner = await getGroupOwnerAnon(did, groupId);
    const answers = [...(seenAnswers.get(groupId) ?? [])].filter(
      ([id, at]) => at >= since && !asker.startsWith(id),
    );
    return answers.length >= ENOUGH_ANSWERS || answers.some(([id]) => owner?.startsWith(id));
  }

  async function answer(groupId: string, signPub: string): Promise<void> {
    const heardAt = serverTimeNow();
    const session = account.session();
    const isOwner = groupStore.getMyGroup(groupId)?.role === 'owner';
    if (!session || (!isOwner && !GROUP_KEY_STEP)) return;
    const own = await getGk(session.did, groupId);
    // Another device of this user believes this one more than other members, who may have sent it a
    // false key.
    const isOwnDevice = own !== null && bytesToHex(own.sign.publicKey) === signPub;
    if (!isOwner && !isOwnDevice) {
      await pause(SHORTEST_WAIT_MS + Math.random() * RANDOM_WAIT_MS);
      const isDone = await isAnswered(session.did, groupId, signPub, heardAt);
      if (isDone || !account.sameAccount(session)) return;
    }
    const key = `${session.did}:${groupId}:${signPub}`;
    const lastAt = () => givenAt.get(key) ?? Number.NEGATIVE_INFINITY;
    const restMs = lastAt() + PAUSE_MS - serverTimeNow();
    if (restMs > 0) await pause(restMs);
    // An answer that the member was sent after this request had come was for this one, too.
    if (lastAt() >= heardAt || !account.sameAccount(session)) return;
    // Requests that waited together share one answer, and only the first of them goes on.
    if (!(await upkeep.distribute(groupId, { signPub })) || lastAt() >= heardAt) return;
    givenAt.set(key, serverTimeNow());
    forgetOldest(givenAt);
    // Checks that this device has the group's newest key, and makes a new one if nobody has it:
    // another device of the owner may have been interrupted after removing a member.
    if (isOwner) await upkeep.keepPrivacyKeys(groupId);
  }

  return {
    noteKeyUpdate: noteAnswer,

    /**
     * Notes which members have already been sent a key, so that this device needn't answer their
     * requests. Only for messages from the store, which are known to come from real members.
     */
    noteStoredKeyUpdate(groupId: string, update: KeyUpdate, deviceId: string): void {
      noteAnswer(groupId, deviceId);
      upkeep.noteGivenKey(groupId, update);
    },

    /** Answers each request once, whether it came live or from the store. */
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
      for (const notes of [answered, givenAt, seenAnswers]) notes.clear();
    },
  };
}

function forgetOldest(notes: Set<string> | Map<string, unknown>): void {
  const [oldest] = notes.keys();
  if (notes.size > MOST_REMEMBERED && oldest !== undefined) notes.delete(oldest);
}
