import type { Did } from '@/lib/did';

interface FileSend {
  owner: Did | null;
  conversationId: string;
  controller: AbortController;
  task: FileSendTask;
}

export interface FileSendTask {
  signal: AbortSignal;
  /** Resolves with `finish`. */
  done: Promise<void>;
  finish(): void;
}

/** The files that are being sent, so that each goes out once and can be stopped. */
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
      if (sends.has(key)) throw new Error('ERR_MEDIA_ALREADY_SENDING');

      const controller = new AbortController();
      let finish = () => {};
      const done = new Promise<void>((resolve) => {
        finish = () => {
          sends.delete(key);
          resolve();
        };
      });
      const task = { signal: controller.signal, done, finish };
      sends.set(key, { owner, conversationId, controller, task });
      return task;
    },

    /** Resolves when the send has ended. */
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
