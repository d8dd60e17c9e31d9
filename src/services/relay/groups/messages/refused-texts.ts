import type { MessageApi } from '@/core/message-api';
import { hasCode, logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { createSharedRuns } from '@/lib/shared-runs';
import { pause } from '@/lib/wait';
import { LOOK_MS } from './epoch-catch-up';

/** A text may reach the store later than the answer of the relay reaches this phone. */
const STORE_MS = 2000;

interface RefusedTextsPorts {
  chats: Pick<MessageApi, 'conversationIdForGroup' | 'getConversation'>;
  pullGroup(groupId: string): Promise<unknown>;
  /** Asks the store, and fails for whoever may not speak. */
  requireVoice(groupId: string): Promise<void>;
}

/**
 * The relay takes what anybody writes to a group. Whoever was muted or removed a moment ago isn't heard
 * there, and their phone doesn't know yet. So the store is asked once a text is out, and only its tick
 * waits for that:
 *
 *     may speak, or nobody can tell ... sent
 *     may not, but the store has it ... sent: it was in time
 *     may not ......................... refused
 */
export function createRefusedTexts({ chats, pullGroup, requireVoice }: RefusedTextsPorts) {
  const questions = createSharedRuns<void>();
  const next = createSharedRuns<void>();

  /** An answer says nothing of texts that left after its question. They share the one that follows. */
  const askAfresh = (groupId: string): Promise<void> =>
    next.run(groupId, async () => {
      await questions.get(groupId)?.catch(() => {});
      next.forget(groupId);
      return questions.run(groupId, () => requireVoice(groupId));
    });

  /** What comes back from the store is confirmed in its chat. */
  async function isKept(groupId: string, dev: string, seq: number): Promise<boolean> {
    for (const ms of [0, STORE_MS]) {
      await pause(ms);
      await pullGroup(groupId).catch(logFailure('[group] refused text not looked for:'));
      const chat = chats.getConversation(chats.conversationIdForGroup(groupId) ?? '');
      if (chat?.messages.some(({ sentDev, sentSeq }) => sentDev === dev && sentSeq === seq)) {
        return true;
      }
    }
    return false;
  }

  /** For a text that is out. */
  return async function failIfRefused(groupId: string, dev: string, seq: number): Promise<void> {
    const late = () => new Error('no answer in time');
    await limitTime(askAfresh(groupId), LOOK_MS, late).catch(async (error) => {
      const isRefused = hasCode(error, 'ERR_GROUP_MUTED') || hasCode(error, 'ERR_NOT_MEMBER');
      if (!isRefused) logFailure('[group] nobody tells whether a text was heard:')(error);
      else if (!(await isKept(groupId, dev, seq))) throw error;
    });
  };
}
