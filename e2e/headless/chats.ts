import { canonicalDid } from '@/lib/did';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { pushBridge } from '@/services/push/push-bridge';
import { messageRuntime } from '@/services/relay/message-runtime';
import * as chats from '@/state/chats';
import { isConvMuted, setDeleted } from '@/state/conv-prefs';
import { dbWrite, getAccountDb } from '@/state/db/account-db';
import { manyChats } from '../many-chats.ts';

// These commands do what the chat screens do. All of them also accept a group's id instead of a
// peer.

/** Returns the id of the conversation with the peer. If there is none yet, it is created. */
export const conversationOf = (peer: string): string =>
  chats.conversationIdForGroup(peer) ?? chats.addConversation(canonicalDid(peer));

/** Sends a text. Returns the conversation's id. */
export function write(peer: string, text: string): string {
  const id = conversationOf(peer);
  chats.sendMessage(id, text);
  return id;
}

/** The messages of the conversation with the peer, oldest first. */
export const talk = (peer: string) => conversationWith(peer)?.messages ?? [];

const seen = new Set<string>();

/** Records every order in which this phone's own texts to the peer appear from now on. */
export function watchOrder(peer: string): void {
  chats.subscribeConversations(() => {
    const own = talk(peer).filter(({ fromMe }) => fromMe);
    // Nothing is recorded until this phone's first text appears.
    if (own.length > 0 || seen.size > 0) seen.add(own.map(({ text }) => text).join(' '));
  });
}

export const ordersSeen = () => [...seen];

/** Returns the number of received messages, or -1 if the sync couldn't run to its end. */
export const sync = () => messageRuntime.syncOffline({ afterCurrent: true });

const conversationWith = (peer: string) =>
  chats.getConversations().find(({ did, groupId }) => did === peer || groupId === peer);

export const unread = (peer: string): number => conversationWith(peer)?.unread ?? 0;

/** Shows the conversation with the peer on the screen, which marks it as read. */
export async function open(peer: string): Promise<void> {
  const { id = null } = conversationWith(peer) ?? {};
  chats.setActiveConversation(id);
  if (id) await pushBridge.onEnterConversation(id);
}

/** Marks the conversation as read, like the menu of its row in the chat list. */
export const readInList = (peer: string): void => chats.markRead(conversationOf(peer));

export const mute = (peer: string): void =>
  chats.setConversationMuted(conversationWith(peer)?.id ?? '', true);

export const isMuted = (peer: string): boolean =>
  isConvMuted(chats.conversationSessionId(conversationWith(peer)?.id ?? '') ?? '');

export const edit = (peer: string, id: string, text: string): boolean =>
  chats.editMessage(conversationWith(peer)?.id ?? '', rowId(id), text);

export const react = (peer: string, id: string, emoji: string): boolean =>
  chats.sendReaction(conversationWith(peer)?.id ?? '', rowId(id), emoji);

/** Deletes a text on this phone only. */
export async function deleteText(peer: string, text: string): Promise<void> {
  const { id = '' } = talk(peer).find((message) => message.text === text) ?? {};
  chats.deleteMessageLocal(conversationWith(peer)?.id ?? '', rowId(id));
  await dbWrite(async () => {});
}

export async function deleteChat(peer: string): Promise<void> {
  const { id = '' } = conversationWith(peer) ?? {};
  setDeleted(chats.conversationSessionId(id) ?? '', true);
  chats.removeConversation(id);
  await dbWrite(async () => {});
}

/** Resolves when the peer's text is stored in the database. */
export async function received(peer: string, text: string): Promise<void> {
  await new Promise<void>((resolve) => {
    const look = () => {
      if (!talk(peer).some((message) => message.text === text)) return;
      end();
      resolve();
    };
    const end = chats.subscribeConversations(look);
    look();
  });
  // The database writes in order: when this empty write is done, all earlier ones are too.
  await dbWrite(async () => {});
}

/** Fills the database with conversations, for benchmarks. */
export async function fillChats(people: number, messages: number): Promise<void> {
  await getAccountDb()?.execAsync(manyChats(people, messages));
}
