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

/** The messages with one person. */
export default function ConversationScreen() {
  const conversation = useRouteConversation();
  const isLoaded = useChatsLoaded();
  const t = useT();
  // What is written before that lives in memory only, and would be lost with the app.
  if (!isLoaded) return null;
  if (!conversation) return <ScreenMessage title="">{t('会话不存在')}</ScreenMessage>;
  // The address can change in place: what was written to one person must not go to the next.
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
  // The page is new at each key. Whatever held it would have the messages drawn again.
  const { showToast } = page;
  const call = useConversationCall({
    peerDid,
    onRefused: (reason) => showToast(reason, FAILURE),
  });

  function unblock(): void {
    unblockPeer(peerDid);
    showToast(t('已解除屏蔽 · 不会自动恢复好友关系'), { duration: 2600 });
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
