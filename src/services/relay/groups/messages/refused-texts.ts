import { hasCode, logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { MessageOrder } from '@/services/chat/chat-records';
import { DEVICE_REMOVED } from '@/services/relay/outbound/send-targets';

interface RefusedTextsPorts {
  /** Asks the store, and fails for whoever may not speak. */
  requireVoice(groupId: string): Promise<void>;
  /** Those of the texts that the store doesn't have. */
  findMissing(groupId: string, texts: readonly MessageOrder[]): Promise<readonly MessageOrder[]>;
}

const REFUSALS = ['ERR_GROUP_MUTED', 'ERR_NOT_MEMBER', DEVICE_REMOVED];

/**
 * The relay takes what anybody writes to a group. Whoever was muted or removed a moment ago isn't heard
 * there, and their phone doesn't know yet. So the store is asked once a text is out, and only its tick
 * waits for that:
 *
 *     may speak, or nobody can tell ...... sent
 *     may not, but the store has it ...... sent: it was in time
 *     may not, and nobody knows of it .... refused
 */
export function createRefusedTexts({ requireVoice, findMissing }: RefusedTextsPorts) {
  const questions = createSharedRuns<void>();
  const next = createSharedRuns<void>();

  /** An answer says nothing of texts that left after its question. They share the one that follows. */
  const askAfresh = (groupId: string): Promise<void> =>
    next.run(groupId, async () => {
      await questions.get(groupId)?.catch(() => {});
      next.forget(groupId);
      return questions.run(groupId, () => requireVoice(groupId));
    });

  /** For a text that is out. */
  return async function failIfRefused(groupId: string, text: MessageOrder): Promise<void> {
    await askAfresh(groupId).catch(async (error) => {
      if (!REFUSALS.some((code) => hasCode(error, code))) {
        return logFailure('[group] nobody tells whether a text was heard:')(error);
      }
      const missing = await findMissing(groupId, [text]).catch(
        logFailure('[group] refused text not looked for:'),
      );
      if (!missing || missing.length > 0) throw error;
    });
  };
}
