import { use } from 'react';
import type { BubbleProps } from '@/components/chat/hooks/use-message-context';
import { GroupPeople } from '@/components/groups/hooks/use-group-people';
import { GroupMessageBubble } from '@/components/message/group-message-bubble';
import { useT } from '@/i18n/i18n';
import { nameForOthers } from '@/services/contacts/peer-profiles';

/**
 * Draws a message with its sender's name and avatar, and handles presses on the avatar and on
 * mentions.
 */
export function GroupMessageRow({ isStill, peerDid: _, showAvatar, ...bubble }: BubbleProps) {
  const people = use(GroupPeople);
  const press = useAvatarPresses(bubble.message);
  const canOpen = people?.isMember && !people.isPrivate && !isStill;
  return (
    <GroupMessageBubble
      {...bubble}
      {...(!isStill && press)}
      showAvatar={showAvatar}
      showName={showAvatar}
      selfSignPub={people?.selfSignPub}
      selfPseudonym={people?.selfPseudonym}
      onMentionPress={canOpen ? people.openMentioned : undefined}
    />
  );
}

/**
 * A press opens the sender's profile. In a private group, it lets the owner remove the sender
 * instead. A long press mentions the sender.
 */
function useAvatarPresses({ fromMe, senderDid, senderSignPub, pseudonym }: BubbleProps['message']) {
  const t = useT();
  const people = use(GroupPeople);
  if (!people?.isMember || fromMe) return {};
  const { isPrivate, isOwner, mention } = people;

  if (!isPrivate) {
    if (!senderDid) return {};
    return {
      onAvatarPress: () => people.openMentioned(senderDid),
      onAvatarLongPress: () => mention({ did: senderDid, label: nameForOthers(senderDid) }),
    };
  }
  if (!senderSignPub) return {};
  const member = { signPub: senderSignPub, pseudonym: pseudonym || t('该成员') };
  return {
    onAvatarPress: isOwner ? () => people.askToRemove(member) : undefined,
    onAvatarLongPress: pseudonym
      ? () => mention({ did: senderSignPub, label: pseudonym })
      : undefined,
  };
}
