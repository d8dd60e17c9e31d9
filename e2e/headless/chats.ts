import type { Did } from '@/lib/did';
import { messageRuntime } from '@/services/relay/message-runtime';
import * as chats from '@/state/chats';
import { isConvMuted } from '@/state/conv-prefs';
import { dbWrite } from '@/state/db/account-db';

// What the chat screens do.

/** Gives the conversation's id. */
export function write(peer: Did, text: string): string {
  const id = chats.addConversation(peer);
  chats.sendMessage(id, text);
  return id;
}

/** The talk with the peer, oldest first. */
export const talk = (peer: Did) => conversationWith(peer)?.messages ?? [];

/** Gives how many messages have come. */
export const sync = () => messageRuntime.syncOffline({ afterCurrent: true });

const conversationWith = (peer: Did) => chats.getConversations().find(({ did }) => did === peer);

/** Shows the talk with the peer on the screen, which reads it. */
export const open = (peer: Did): void =>
  chats.setActiveConversation(conversationWith(peer)?.id ?? null);

export const mute = (peer: Did): void =>
  chats.setConversationMuted(conversationWith(peer)?.id ?? '', true);

export const isMuted = (peer: Did): boolean =>
  isConvMuted(chats.conversationSessionId(conversationWith(peer)?.id ?? '') ?? '');

export const edit = (peer: Did, id: string, text: string): boolean =>
  chats.editMessage(conversationWith(peer)?.id ?? '', id, text);

export const react = (peer: Did, id: string, emoji: string): boolean =>
  chats.sendReaction(conversationWith(peer)?.id ?? '', id, emoji);

/** Deletes a text on this phone only. */
export async function deleteText(peer: Did, text: string): Promise<void> {
  const { id = '' } = talk(peer).find((message) => message.text === text) ?? {};
  chats.deleteMessageLocal(conversationWith(peer)?.id ?? '', id);
  await dbWrite(async () => {});
}

/** Resolves when the peer's text stands in the database. */
export async function received(peer: Did, text: string): Promise<void> {
  await new Promise<void>((resolve) => {
    const look = () => {
      if (!talk(peer).some((message) => message.text === text)) return;
      end();
      resolve();
    };
    const end = chats.subscribeConversations(look);
    look();
  });
  // The queue has written by then what was asked for before.
  await dbWrite(async () => {});
}
