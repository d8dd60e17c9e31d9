/** The unchanged app, with access to its stores, so that benches can fill them and open screens. */
import { canonicalDid } from '@/lib/did';
import { rowId } from '@/services/chat/messages/chat-fixture';
import '@/entry.web';

// These modules aren't imported at the top of the file, because the app must load them in its own
// order.
const stores = () => ({
  canonicalDid,
  chats: require('@/state/chats') as typeof import('@/state/chats'),
  database: require('@/state/db/account-db') as typeof import('@/state/db/account-db'),
  devices:
    require('@/services/e2ee/device-session') as typeof import('@/services/e2ee/device-session'),
  files: require('@/services/media/file-cache') as typeof import('@/services/media/file-cache'),
  groups: require('@/state/groups') as typeof import('@/state/groups'),
  images: require('@/services/media/image-cache') as typeof import('@/services/media/image-cache'),
  router: (require('expo-router') as typeof import('expo-router')).router,
});

export type Stores = ReturnType<typeof stores>;

/** Opens a conversation in which somebody has just written these texts, one per minute. */
async function showTalk(texts: readonly string[]): Promise<void> {
  const { chats, router } = stores();
  const peer = canonicalDid('b'.repeat(32));
  const id = chats.addConversation(peer, 'Ben');
  if (location.pathname !== `/chat/${id}`) router.push(`/chat/${id}`);
  // The conversation must be open first, because only the newest messages of a closed one stay in
  // memory.
  while (!document.querySelector('section')) await new Promise(requestAnimationFrame);

  const before = chats.getConversations().find((talk) => talk.id === id)?.messages.length ?? 0;
  const now = Date.now();
  chats.beginMergeBatch();
  for (const [index, text] of texts.entries()) {
    const seq = before + index + 1;
    const ts = now - (texts.length - index) * 60_000;
    const order = { l: ts, c: 0, dev: 'd1', seq };
    const append = () =>
      chats.appendIncomingMessage(peer, { id: rowId(`d1:${seq}`), text, ts, order }) !== 'rejected';
    // The app refuses incoming messages until it has read which people are blocked. So each message
    // is tried again for up to half a minute.
    const lastTry = performance.now() + 30_000;
    while (!append()) {
      if (performance.now() > lastTry) throw new Error('The app takes no messages from anybody.');
      await new Promise(requestAnimationFrame);
    }
  }
  chats.endMergeBatch();
}

declare global {
  var appStores: typeof stores;
  var openTalk: typeof showTalk;
}

Object.assign(globalThis, { appStores: stores, openTalk: showTalk });
