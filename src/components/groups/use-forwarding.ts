import { useEffect, useState } from 'react';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import type { Conversation } from '@/services/chat/chat-records';
import type { Contact } from '@/services/contacts/contact-types';
import { addConversation, sendGroupMessage, sendMessage } from '@/state/chats';
import { takeForwardBuffer } from '@/state/forward-buffer';
import { type ForwardParams, forwardPayload } from './forward-payload';

/**
 * How long the screen stays open after sending, so that the user can read the toast that names the
 * recipients.
 */
const CLOSE_MS = 700;

/** A contact may have no conversation yet. */
type Recipient = Conversation | Contact;

/**
 * Sends the messages, contact card or group invitation for which the user chooses recipients on the
 * forward screen. They are sent only once, and then the screen closes.
 */
export function useForwarding(params: ForwardParams) {
  const t = useT();
  const [taken] = useState(takeForwardBuffer);
  const [toast, showToast] = useToast();
  const [isSent, setSent] = useState(false);
  const { whenInFront } = useFrontScreen();
  const texts = forwardPayload(params, taken);
  const hasNothing = texts.length === 0;

  // Closes the screen if there is nothing to forward, because a reload of the page loses the chosen
  // messages.
  useEffect(() => {
    if (hasNothing) goBack();
  }, [hasNothing]);

  useEffect(() => {
    if (!isSent) return;
    const timer = setTimeout(() => whenInFront(goBack), CLOSE_MS);
    return () => clearTimeout(timer);
  }, [isSent, whenInFront]);

  function confirmation(name: string): string {
    if (params.forward === '1' && !params.gid) return t('已转发给 {name}', { name });
    return t('{kind}已发送给 {name}', { kind: t(params.cardDid ? '名片' : '邀请'), name });
  }

  return {
    toast,
    /**
     * Sends the forwarded messages, contact card or invitation to each recipient, followed by the
     * user's note, and closes the screen a moment later. `name` is what the confirmation calls the
     * recipients.
     */
    send(recipients: readonly Recipient[], name: string, note: string): void {
      if (isSent || hasNothing || recipients.length === 0) return;
      setSent(true);
      const all = note.trim() ? [...texts, note.trim()] : texts;
      for (const recipient of recipients) {
        const id = 'id' in recipient ? recipient.id : addConversation(recipient.did);
        const sendText =
          'groupId' in recipient && recipient.groupId ? sendGroupMessage : sendMessage;
        for (const text of all) sendText(id, text);
      }
      showToast(confirmation(name), { kind: 'err' });
    },
  };
}
