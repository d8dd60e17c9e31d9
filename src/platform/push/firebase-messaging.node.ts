import { randomUUID } from 'node:crypto';
import { appState } from '@/platform/app-state';
import { NodeWebSocket } from '@/platform/node-web-socket';
import { createNodeTexts } from '@/platform/storage/node-texts';
import type * as Phones from './firebase-messaging';

const RECONNECT_MS = 300;

export const hasPushService: typeof Phones.hasPushService = true;

let messaging: Phones.FirebaseMessaging | undefined;

/**
 * Pushes come from the service that the environment variable `MESSENGER_PUSH` names. Without it
 * there are none.
 */
export const loadFirebaseMessaging: typeof Phones.loadFirebaseMessaging = async () => {
  const service = process.env.MESSENGER_PUSH;
  if (service) messaging ??= createMessaging(service);
  return messaging ?? null;
};

function createMessaging(service: string): Phones.FirebaseMessaging {
  const texts = createNodeTexts('push');
  const refreshes = new Set<(token: string) => void>();
  const listeners = new Set<(message: Phones.PushMessage) => void>();
  let inBackground: ((message: Phones.PushMessage) => Promise<void>) | undefined;
  /** Pushes that no listener has received yet, for example right after the start. */
  let waiting: Phones.PushMessage[] = [];
  let socket: NodeWebSocket | undefined;
  let heard = '';

  function handOver(): void {
    const isInFront = appState.current === 'active';
    if (isInFront ? listeners.size === 0 : !inBackground) return;
    const messages = waiting;
    waiting = [];
    for (const message of messages) {
      if (isInFront) for (const listener of listeners) listener(message);
      else void inBackground?.(message);
    }
  }

  function listen(token: string): void {
    if (heard === token) return;
    heard = token;
    socket?.close();
    connect(token);
  }

  function connect(token: string): void {
    if (heard !== token) return;
    socket = new NodeWebSocket(service + token);
    socket.on('message', (text) => {
      waiting.push({ data: JSON.parse(String(text)) });
      handOver();
    });
    socket.once('close', () => setTimeout(() => connect(token), RECONNECT_MS).unref());
  }

  /**
   * If the phone was registered before, connects to the push service at once and gets the pushes
   * that it has missed.
   */
  async function hearAgain(): Promise<void> {
    const token = await texts.getItem('token');
    if (token) listen(token);
    handOver();
  }

  function addTo<Item>(set: Set<Item>, item: Item): () => void {
    set.add(item);
    return () => void set.delete(item);
  }

  return {
    async getToken() {
      const held = await texts.getItem('token');
      const token = held ?? randomUUID();
      listen(token);
      if (held) return token;
      await texts.setItem('token', token);
      for (const listener of refreshes) listener(token);
      return token;
    },

    async deleteToken() {
      await texts.removeItem('token');
      heard = '';
      socket?.close();
    },

    onTokenRefresh: (listener) => addTo(refreshes, listener),

    onMessage(listener) {
      void hearAgain();
      return addTo(listeners, listener);
    },

    setBackgroundMessageHandler(handler) {
      inBackground = handler;
      void hearAgain();
    },
  };
}
