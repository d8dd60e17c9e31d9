import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { insertSorted, MADE_HERE, orderOf } from '@/services/chat/message-order';
import { type HlcStamp, hlcSendLocal } from '@/services/relay/addresses';
import { conversationById, messageById, replaceMessage } from './in-memory';
import { isSelfRevoked } from './revoked-errors';
import { createTextDelivery, type TextDeliveryPorts } from './text-delivery';

export type { MessageSender } from './text-delivery';

interface OutgoingMessagePorts extends TextDeliveryPorts {
  /** Whether the text is a media frame, which the media flow then takes care of. */
  sendExistingMedia(conversationId: string, text: string): boolean;
  nextId(): { id: MessageRowId; sequence: number };
  /** Brings back a conversation that was hidden or deleted. */
  reviveConversation(conversationId: string): void;
  schedulePreview(conversationId: string, id: MessageRowId, text: string): void;
  revokeIdentity(): Promise<unknown>;
}

type Commands = Pick<
  MessageCommands,
  'sendMessage' | 'sendGroupMessage' | 'sendMessageAutoTranslate'
>;
type Translation = Pick<ChatMessage, 'originalText' | 'translatedFrom'>;

/**
 * A text is on screen, in the database and in the outbox before its first attempt, and so outlives
 * whatever goes wrong.
 */
export function createOutgoingMessages(state: MessageState, ports: OutgoingMessagePorts) {
  const { deliver, resendText } = createTextDelivery(state, ports);

  function write(
    conversationId: string,
    text: string,
    ts: number,
    details: Translation & Pick<ChatMessage, 'status'>,
  ): ChatMessage {
    const { id, sequence } = ports.nextId();
    const before = conversationById(state, conversationId)?.messages ?? [];
    const order = { ...clockAfter(before, ts), dev: MADE_HERE, seq: sequence };
    const message: ChatMessage = { id, fromMe: true, text, ts, order, ...details };
    state.replace(conversationId, (conversation) => ({
      ...conversation,
      messages: insertSorted(conversation.messages, message),
    }));
    ports.writeMessage(conversationId, message);
    state.persistConversation(conversationId);
    return message;
  }

  function send(
    conversation: Conversation | undefined,
    body: string,
    ts: number | undefined,
    { originalText, translatedFrom }: Translation,
  ) {
    const text = body.trim();
    if (!conversation || !text || ports.sendExistingMedia(conversation.id, text)) return null;
    ports.reviveConversation(conversation.id);
    const { id, ...message } = write(conversation.id, text, ts ?? serverTimeNow(), {
      status: 'sending',
      ...(originalText !== undefined && { originalText }),
      ...(translatedFrom !== undefined && { translatedFrom }),
    });
    ports.outbox.enqueue(conversation.id, id, text);
    const kind = conversation.groupId ? (conversation.kind ?? 'group') : '1v1';
    const conv = conversation.id.slice(0, 8);
    trace('tx.new', { id, conv, kind, ts: message.ts, ol: message.order?.l });
    return deliver({ conversation, id, text });
  }

  /** The store says that this identity no longer exists. */
  function leaveWhenRevoked(error: unknown): void {
    if (!isSelfRevoked(error, state.ownerDid ?? '')) return;
    console.warn('[chat] 本账号 DID 已注销 → 清本地身份并登出,请重新创建身份');
    ports.revokeIdentity().catch(logFailure('[accounts] 被动注销清理失败:'));
  }

  const commands: Commands = {
    sendMessage(conversationId, text, { ts, ...translation } = {}): void {
      const sent = send(conversationById(state, conversationId), text, ts, translation);
      sent?.then((result) => {
        if ('error' in result) leaveWhenRevoked(result.error);
        else if (result.rowId) ports.schedulePreview(conversationId, result.rowId, text.trim());
      });
    },

    sendGroupMessage(conversationId, text, { ts: _, ...translation } = {}): void {
      const conversation = conversationById(state, conversationId);
      if (conversation?.groupId) send(conversation, text, undefined, translation);
    },

    /** Nothing is sent before it is translated. */
    sendMessageAutoTranslate(conversationId, body, translate, sendText, onError): void {
      const text = body.trim();
      if (!text || !conversationById(state, conversationId)) return;
      const { id, ts } = write(conversationId, text, serverTimeNow(), { status: 'translating' });

      const findWaiting = () => {
        const waiting = messageById(conversationById(state, conversationId), id);
        return waiting?.status === 'translating' ? waiting : null;
      };
      const onTranslated = ({ translation, srcLang }: Awaited<ReturnType<typeof translate>>) => {
        if (!translation.trim()) return onFailed(new Error('empty translation'));
        // Whoever deletes the draft doesn't want it sent.
        if (!findWaiting()) return;
        replaceMessage(state, conversationId, id, null);
        ports.deleteMessage(id);
        sendText(conversationId, translation, { originalText: text, translatedFrom: srcLang, ts });
      };
      const onFailed = (error: unknown) => {
        const { at, code, message } = Object(error) as Record<string, unknown>;
        console.warn('[translate] 发送前翻译失败(消息未发出):', { at, code, message });
        const waiting = findWaiting();
        if (waiting) {
          const failed: ChatMessage = { ...waiting, status: 'translateFailed' };
          replaceMessage(state, conversationId, id, failed);
          ports.writeMessage(conversationId, failed);
        }
        onError?.(error);
      };
      translate(text).then(onTranslated, onFailed);
    },
  };

  return { ...commands, resendText };
}

/** An answer stands below its question, even when the clock of whoever asked is ahead. */
function clockAfter(messages: readonly ChatMessage[], ts: number): HlcStamp {
  const latest = messages.filter((message) => message.ts <= ts).at(-1);
  return hlcSendLocal(latest ? orderOf(latest) : { l: 0, c: 0 }, ts);
}
