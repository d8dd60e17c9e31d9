import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import { logFailure } from '@/lib/errors';
import { keepPageFor } from '@/platform/keep-page';
import type {
  ChatMessage,
  Conversation,
  MessageOrder,
  MessageRowId,
} from '@/services/chat/chat-records';
import { conversationById, messageById, replaceMessage } from './in-memory';
import { isSelfRevoked } from './revoked-errors';
import { createTextDelivery, type TextDeliveryPorts } from './text-delivery';
import { createWaitingTexts } from './waiting-texts';

export type { MessageSender } from './text-delivery';

interface OutgoingMessagePorts extends TextDeliveryPorts {
  /**
   * Sends the text if it describes media that are already uploaded, for example in a forwarded
   * message. Returns false if it describes no media.
   */
  sendExistingMedia(conversationId: string, text: string): boolean;
  nextId(): { id: MessageRowId; sequence: number };
  /** Shows a hidden or deleted conversation again. */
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
 * When the text was written, and its position. A translation takes its position from the original,
 * which it replaces in the chat, and outside groups also its time.
 */
interface Written {
  ts?: number | undefined;
  order?: MessageOrder | undefined;
}

/**
 * Sends texts. Each one is on screen, in the database and in the outbox before its first attempt,
 * so that no failure can lose it.
 */
export function createOutgoingMessages(state: MessageState, ports: OutgoingMessagePorts) {
  const waiting = createWaitingTexts(state, ports);
  const { deliver, ...delivery } = createTextDelivery(state, ports, waiting);

  function write(
    conversationId: string,
    text: string,
    { ts = serverTimeNow(), order }: Written,
    details: Translation & Pick<ChatMessage, 'status'>,
  ) {
    const { id, sequence } = ports.nextId();
    const place = order ?? waiting.endOf(conversationId, ts, sequence);
    const message = { id, fromMe: true, text, ts, order: place, ...details };
    waiting.place(conversationId, message);
    keepPageFor(ports.writeMessage(conversationId, message));
    state.persistConversation(conversationId);
    return message;
  }

  function send(
    conversation: Conversation | undefined,
    body: string,
    written: Written,
    { originalText, translatedFrom }: Translation,
  ) {
    const text = body.trim();
    if (!conversation || !text || ports.sendExistingMedia(conversation.id, text)) return null;
    ports.reviveConversation(conversation.id);
    const { id, ts } = write(conversation.id, text, written, {
      status: 'sending',
      ...(originalText !== undefined && { originalText }),
      ...(translatedFrom !== undefined && { translatedFrom }),
    });
    ports.outbox.enqueue(conversation.id, id, text);
    const kind = conversation.groupId ? (conversation.kind ?? 'group') : '1v1';
    const conv = conversation.id.slice(0, 8);
    trace('tx.new', { id, conv, kind, ts, ol: ts });
    return deliver({ conversation, id, text });
  }

  /** Signs out if sending has failed because this identity was revoked. */
  function leaveWhenRevoked(error: unknown): void {
    if (!isSelfRevoked(error, state.ownerDid)) return;
    console.warn('[chat] 本账号 DID 已注销 → 清本地身份并登出,请重新创建身份');
    ports.revokeIdentity().catch(logFailure('[accounts] 被动注销清理失败:'));
  }

  const commands: Commands = {
    sendMessage(conversationId, text, { ts, order, ...translation } = {}): void {
      const conversation = conversationById(state, conversationId);
      const sent = send(conversation, text, { ts, order }, translation);
      sent?.then((result) => {
        if ('error' in result) leaveWhenRevoked(result.error);
        else if (result.rowId) ports.schedulePreview(conversationId, result.rowId, text.trim());
      });
    },

    sendGroupMessage(conversationId, text, { ts: _, order, ...translation } = {}): void {
      const conversation = conversationById(state, conversationId);
      if (conversation?.groupId) send(conversation, text, { order }, translation);
    },

    /**
     * Translates a text and then sends the translation. Nothing is sent until the translation is
     * done.
     */
    sendMessageAutoTranslate(conversationId, body, translate, sendText, onError): void {
      const text = body.trim();
      if (!text || !conversationById(state, conversationId)) return;
      const { id, ts } = write(conversationId, text, {}, { status: 'translating' });

      const findDraft = () => {
        const draft = messageById(conversationById(state, conversationId), id);
        return draft?.status === 'translating' ? draft : null;
      };
      const onTranslated = ({ translation, srcLang }: Awaited<ReturnType<typeof translate>>) => {
        if (!translation.trim()) return onFailed(new Error('empty translation'));
        // If the user has deleted the message meanwhile, its translation must not be sent.
        const draft = findDraft();
        if (!draft) return;
        replaceMessage(state, conversationId, id, null);
        sendText(conversationId, translation, {
          ...{ originalText: text, translatedFrom: srcLang, ts },
          ...(draft.order && { order: draft.order }),
        });
        // The untranslated text leaves the database after the translation has entered it: if the
        // app is closed in between, the chat contains both, rather than neither.
        ports.deleteMessage(conversationId, id);
      };
      const onFailed = (error: unknown) => {
        const { at, code, message } = Object(error) as Record<string, unknown>;
        console.warn('[translate] 发送前翻译失败(消息未发出):', { at, code, message });
        const draft = findDraft();
        if (draft) {
          const failed: ChatMessage = { ...draft, status: 'translateFailed' };
          replaceMessage(state, conversationId, id, failed);
          ports.writeMessage(conversationId, failed);
          waiting.leaveGivenUp(conversationId);
        }
        onError?.(error);
      };
      translate(text).then(onTranslated, onFailed);
    },
  };

  return { ...commands, ...delivery, waiting, leaveGivenUp: waiting.leaveGivenUp };
}
