import { bytesToHex } from '@noble/hashes/utils.js';
import { logFailure } from '@/lib/errors';
import { createFreshRuns } from '@/lib/fresh-runs';
import { createGrowingRests } from '@/lib/growing-rests';
import { pause } from '@/lib/wait';
import type { ChatMessage, Conversation, MessageOrder } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import {
  findLostTexts,
  forgetLostTexts,
  type Stretch,
} from '@/services/groups/keys/unconfirmed-texts';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';

/**
 * The shortest and the longest pause before texts of the same group are sent again once more.
 * Members who change their minds about the key could otherwise keep this device busy.
 */
const FIRST_REST_MS = 10_000;
const LONGEST_REST_MS = 300_000;
/** How often older messages are loaded from the database to find the texts that were lost. */
const MOST_PAGES = 40;

/** A text that is sent again. Its number stays, so that nobody sees it twice. */
export type RepeatedText = ChatMessage & { order: MessageOrder };

interface TextRepeatsPorts extends Pick<GroupFlowPorts, 'account' | 'chats'> {
  repeatText(groupId: string, text: RepeatedText): Promise<void>;
  repeatPrivacyText(groupId: string, text: RepeatedText): Promise<void>;
}

/**
 * Sends own texts to a group again that nobody could read: they were encrypted with a key that a
 * member had made up. That turns out when the right key arrives.
 */
export function createTextRepeats(ports: TextRepeatsPorts) {
  const { account, chats, repeatText, repeatPrivacyText } = ports;
  /** A run may look at a group's keys before the next one is replaced, so that one more is due. */
  const runAfresh = createFreshRuns<void>();
  /** The groups whose texts were sent again, and can't be sent once more yet. */
  const { restLeftMs, beginRest } = createGrowingRests<string>(FIRST_REST_MS, LONGEST_REST_MS);

  const conversationOf = (groupId: string): Conversation | undefined =>
    chats.getConversation(chats.conversationIdForGroup(groupId) ?? '');

  /** Finds the texts in the chat. If they are older than those in memory, loads them first. */
  async function findTexts(
    groupId: string,
    dev: string,
    { from, to = Number.MAX_SAFE_INTEGER, since }: Stretch,
  ): Promise<RepeatedText[]> {
    for (let page = 0; page < MOST_PAGES; page += 1) {
      const { id, hasMore, messages: [oldest] = [] } = conversationOf(groupId) ?? {};
      if (!id || !hasMore || !oldest || oldest.ts < since) break;
      await chats.loadOlderMessages(id);
    }
    const texts = conversationOf(groupId)?.messages ?? [];
    return texts.filter(
      (text): text is RepeatedText =>
        isSentText(text) &&
        text.order?.dev === dev &&
        text.order.seq >= from &&
        text.order.seq <= to,
    );
  }

  /** Finds texts that were lost, and waits until the group's texts may be sent again. */
  async function findRested({ did }: DeviceSession, groupId: string) {
    const lost = await findLostTexts(did, groupId);
    const ms = restLeftMs(groupId);
    if (lost.length === 0 || ms === 0) return lost;
    await pause(ms);
    // The key may have changed meanwhile.
    return findLostTexts(did, groupId);
  }

  async function repeat(session: DeviceSession, groupId: string): Promise<void> {
    const { did, deviceId } = session;
    const lost = await findRested(session, groupId);
    for (const stretch of lost) {
      const identity = await getGk(did, groupId);
      // In a private group, the first half of the user's signing key stands for the device.
      const dev = identity ? bytesToHex(identity.sign.publicKey).slice(0, 32) : deviceId;
      const texts = await findTexts(groupId, dev, stretch);
      for (const text of texts) {
        if (!account.sameAccount(session)) return;
        await (identity ? repeatPrivacyText : repeatText)(groupId, text);
      }
      console.log(`[group] sent ${texts.length} texts again group=${groupId.slice(0, 8)}`);
      await forgetLostTexts(did, groupId, stretch);
    }
    if (lost.length > 0) beginRest(groupId);
  }

  /** Never fails: texts that can't be sent now are sent after the group's next pull. */
  return async function repeatLostTexts(groupId: string): Promise<void> {
    const session = account.session();
    if (!session) return;
    await runAfresh(`${session.did}/${groupId}`, () => repeat(session, groupId)).catch(
      logFailure('[group] lost texts not sent again:', { group: groupId.slice(0, 8) }),
    );
  };
}

/**
 * Includes texts that are still being sent. They may have left this device with the false key, and
 * only wait for the store's answer.
 */
const isSentText = ({ fromMe, status, system, meeting, call }: ChatMessage): boolean =>
  fromMe && !system && !meeting && !call && status !== 'failed';
