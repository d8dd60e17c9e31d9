import { isDirect, StrangerBanner, UnblockBar } from '@/components/chat/conversation-banners';
import { ConversationHeader, HEADER_H } from '@/components/chat/conversation-header';
import { ConversationView } from '@/components/chat/conversation-view';
import { useConversationPage } from '@/components/chat/hooks/use-conversation-page';
import { MessageBubble } from '@/components/message/message-bubble';
import { ScreenMessage } from '@/components/ui/screen';
import { useConversationCall } from '@/hooks/use-conversation-call';
import { usePersonName } from '@/hooks/use-person';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { FAILURE } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import type { Conversation } from '@/services/chat/chat-records';
import { displayName, useChatsLoaded } from '@/state/chats';
import { unblockPeer, useContact } from '@/state/contacts';

/** The conversation with one person. */
export default function ConversationScreen() {
  const conversation = useRouteConversation();
  const isLoaded = useChatsLoaded();
  const t = useT();
  // Until the chats have been loaded, a new message is only in memory, and would be lost if the app
  // closed.
  if (!isLoaded) return null;
  if (!conversation) return <ScreenMessage title="">{t('会话不存在')}</ScreenMessage>;
  // The key resets the page if its address changes to another person. An unfinished message must
  // not end up in their chat.
  return <ConversationPage key={conversation.id} conversation={conversation} />;
}

function ConversationPage({ conversation }: { conversation: Conversation }) {
  const { did: peerDid } = conversation;
  const t = useT();
  const isBlocked = useContact(peerDid)?.state === 'blocked' && isDirect(conversation);
  const peerName = usePersonName(peerDid, displayName(conversation));
  const page = useConversationPage(conversation, {
    ...{ Bubble: MessageBubble, peerDid },
    nameOf: () => peerName,
  });
  // `page` is a new object after every key press. A callback that uses it would make all messages
  // render again.
  const { showToast } = page;
  const call = useConversationCall({
    peerDid,
    onRefused: (reason) => showToast(reason, FAILURE),
  });

  function unblock(): void {
    unblockPeer(peerDid);
    showToast(t('已解除屏蔽'), { duration: 2600 });
  }

  return (
    <ConversationView
      page={page}
      header={<ConversationHeader conversation={conversation} name={peerName} onCall={call} />}
      headerHeight={HEADER_H}
      banner={<StrangerBanner conversation={conversation} />}
      barrier={isBlocked && <UnblockBar onUnblock={unblock} />}
      onCall={call}
    />
  );
}
