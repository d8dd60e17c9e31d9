import { fromString } from 'uint8arrays/from-string';
import type { RelayEvents } from '@/platform/relay-node/relay-node';

type Handler = (payload: Uint8Array) => void;

/** Keeps the handlers of each topic and passes messages to them. */
export function createWakuHandlers() {
  const handlers = new Map<string, Set<Handler>>();

  return {
    has: (topic: string): boolean => handlers.has(topic),
    topics: (): string[] => [...handlers.keys()],

    /**
     * The returned function removes the handler, and returns whether it was the topic's last one.
     */
    add(topic: string, handler: Handler): () => boolean {
      const own = handlers.get(topic) ?? new Set();
      handlers.set(topic, own.add(handler));
      return () => {
        if (handlers.get(topic) !== own || !own.delete(handler) || own.size > 0) return false;
        return handlers.delete(topic);
      };
    },

    deliver({ wakuMessage }: Partial<RelayEvents['message']>, json: string): void {
      const { contentTopic: topic, payload } = wakuMessage ?? {};
      if (!topic || !payload) {
        console.warn('[waku-native] message 信号缺 contentTopic/payload:', json.slice(0, 200));
        return;
      }
      const own = handlers.get(topic);
      if (!own) {
        const known = ['已订阅=', [...handlers.keys()]];
        console.warn('[waku-native] 收到 message 但无订阅处理器 ct=', topic, ...known);
        return;
      }
      console.log('[waku-native] ★ 收到 message ct=', topic);
      const bytes = fromString(payload, 'base64pad');
      for (const handler of [...own]) handler(bytes);
    },
  };
}
