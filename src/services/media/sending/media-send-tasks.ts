import type { Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';

interface FileSend {
  owner: Did | null;
  conversationId: string;
  controller: AbortController;
  task: FileSendTask;
}

export interface FileSendTask {
  signal: AbortSignal;
  /** Resolves when an earlier, stopped attempt to send the same message has ended. */
  turn: Promise<void>;
  /** Resolves when this attempt has called `finish`, so that the next one can use the files. */
  done: Promise<void>;
  finish(): void;
}

export type MediaSendTasks = ReturnType<typeof createMediaSendTasks>;

/** The media messages that are being sent. Each is sent only once at a time, and can be stopped. */
export function createMediaSendTasks() {
  const sends = new Map<string, FileSend>();

  const keyOf = (owner: Did | null, conversationId: string, messageId: string) =>
    JSON.stringify([owner, conversationId, messageId]);

  function stop(which: (send: FileSend) => boolean): void {
    for (const send of sends.values()) if (which(send)) send.controller.abort();
  }

  return {
    beginFileSend(owner: Did | null, conversationId: string, messageId: string): FileSendTask {
      const key = keyOf(owner, conversationId, messageId);
      const earlier = sends.get(key);
      if (earlier && !earlier.controller.signal.aborted) {
        throw new CodedError('ERR_MEDIA_ALREADY_SENDING');
      }

      const controller = new AbortController();
      let finish = () => {};
      const done = new Promise<void>((resolve) => {
        finish = () => {
          if (sends.get(key)?.controller === controller) sends.delete(key);
          resolve();
        };
      });
      const turn = earlier?.task.done ?? Promise.resolve();
      const task = { signal: controller.signal, turn, done, finish };
      sends.set(key, { owner, conversationId, controller, task });
      return task;
    },

    /** An attempt that was stopped doesn't count, even if it hasn't ended yet. */
    isSending: (owner: Did | null, conversationId: string, messageId: string): boolean =>
      sends.get(keyOf(owner, conversationId, messageId))?.controller.signal.aborted === false,

    /** Stops sending the file, and resolves when the sending has ended. */
    async stopFileSend(owner: Did | null, conversationId: string, messageId: string) {
      const send = sends.get(keyOf(owner, conversationId, messageId));
      send?.controller.abort();
      await send?.task.done;
    },

    stopConversationFileSends: (owner: Did | null, conversationId: string): void =>
      stop((send) => send.owner === owner && send.conversationId === conversationId),

    stopAllFileSends: (): void => stop(() => true),
  };
}
