import { router } from 'expo-router';
import { useEffect, useRef } from 'react';
import { ConversationView } from '@/components/chat/conversation-view';
import { useConversationPage } from '@/components/chat/hooks/use-conversation-page';
import { AnnouncementBanner } from '@/components/groups/chat/announcement-banner';
import { DraftText } from '@/components/groups/chat/draft-text';
import {
  GROUP_HEADER_H,
  GroupConversationHeader,
} from '@/components/groups/chat/group-conversation-header';
import { GroupMessageRow } from '@/components/groups/chat/group-message-row';
import { MentionPicker } from '@/components/groups/chat/mention-picker';
import { MuteBar } from '@/components/groups/chat/mute-bar';
import { RecoveryBar } from '@/components/groups/chat/recovery-bar';
import { useConversationWithAuthors } from '@/components/groups/hooks/use-conversation-with-authors';
import { useGroupConversation } from '@/components/groups/hooks/use-group-conversation';
import { useGroupMentions } from '@/components/groups/hooks/use-group-mentions';
import { GroupPeople, useGroupPeople } from '@/components/groups/hooks/use-group-people';
import { useMentionKeys } from '@/components/groups/hooks/use-mention-keys';
import { usePrivacyKick } from '@/components/groups/hooks/use-privacy-kick';
import { PrivacyKickSheet } from '@/components/groups/manage/privacy-kick-sheet';
import { ScreenMessage } from '@/components/ui/screen';
import { usePersonNameResolver } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { useFrontScreen } from '@/navigation/front-screen';
import { goHome } from '@/navigation/go-root';
import type { Conversation } from '@/services/chat/chat-records';
import { markAnnouncementBodySeen } from '@/services/groups/announcements/announcement-state';
import { displayName, useAuth, useChatsLoaded } from '@/state/chats';

const TOAST_MS = 1600;

/**
 * The conversation of a group. It can still be read after the user was removed or the group was
 * dissolved.
 */
export default function GroupConversationScreen() {
  const conversation = useConversationWithAuthors();
  const isLoaded = useChatsLoaded();
  const t = useT();
  useHomeOnceGone(conversation?.id);
  if (!isLoaded) return null;
  if (!conversation?.groupId) return <ScreenMessage title="">{t('群聊不存在')}</ScreenMessage>;
  // The key resets the page if its address changes to another group. An unfinished message must not
  // end up there.
  return <GroupPage key={conversation.id} conversation={conversation} />;
}

function GroupPage({ conversation }: { conversation: Conversation }) {
  const { id } = conversation;
  const t = useT();
  const { did } = useAuth();
  const nameOf = usePersonNameResolver();
  const group = useGroupConversation(conversation);
  const { groupId, isRecovering, membershipText, muteText, bannerId } = group;
  const page = useConversationPage(conversation, {
    ...{ Bubble: GroupMessageRow, toastMs: TOAST_MS },
    nameOf: ({ senderDid }) => (senderDid ? nameOf(senderDid) : t('成员')),
  });
  const { composer, selection, showToast } = page;
  const { text, mentions, editing } = composer;
  const kick = usePrivacyKick(groupId, displayName(conversation), showToast);
  const people = useGroupPeople({
    ...{ conversationId: id, group, composer },
    askToRemove: kick.ask,
  });
  const { candidates, onPickMention } = useGroupMentions(composer, group);
  const { onKeyPress, chosenIndex } = useMentionKeys(candidates, onPickMention);
  const barrier = membershipText ?? muteText;

  return (
    <GroupPeople value={people}>
      <ConversationView
        page={page}
        header={<GroupConversationHeader conversation={conversation} group={group} />}
        headerHeight={GROUP_HEADER_H}
        banner={
          bannerId &&
          !selection.selectMode && (
            <AnnouncementBanner
              onPress={() => router.push({ pathname: '/group-announcement', params: { id } })}
              onClose={() => void markAnnouncementBodySeen(did, groupId, bannerId)}
            />
          )
        }
        barrier={barrier && <MuteBar text={barrier} showIcon={!membershipText} />}
        notice={isRecovering && <RecoveryBar />}
        picker={
          <MentionPicker
            {...{ candidates, chosenIndex }}
            onPick={onPickMention}
            onClose={mentions.stopSearch}
          />
        }
        field={{
          group: true,
          disabled: isRecovering,
          placeholder: isRecovering ? '群聊恢复中…' : undefined,
          rich: !editing && <DraftText text={text} mentions={mentions.spans} />,
          selection: mentions.selection,
          onSelectionChange: mentions.moveCaret,
          onKeyPress,
        }}
      />
      <PrivacyKickSheet target={kick.target} onConfirm={kick.doKick} onClose={kick.close} />
    </GroupPeople>
  );
}

/**
 * Leads to the home page if the user leaves or dissolves the group while its screen is open. If
 * somebody else dissolves it, the screen stays.
 */
function useHomeOnceGone(id: string | undefined): void {
  const { whenInFront } = useFrontScreen();
  const wasShown = useRef(false);
  useEffect(() => {
    if (!id && wasShown.current) whenInFront(goHome);
    wasShown.current = id !== undefined;
  }, [id, whenInFront]);
}
