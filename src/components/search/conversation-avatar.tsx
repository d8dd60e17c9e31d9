import { Avatar } from '@/components/avatar/avatar';
import { GroupAvatar } from '@/components/avatar/group-avatar';
import type { Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import type { Conversation } from '@/services/chat/chat-records';
import { useContact } from '@/state/contacts';

/** The avatar of a group, or of the other person in a chat between two. */
export function ConversationAvatar({
  conv,
  peerDid = NOBODY,
}: {
  conv?: Conversation;
  peerDid?: Did;
}) {
  const contact = useContact(peerDid);
  if (!isGroup(conv)) return <Avatar did={peerDid} avatarRef={contact?.avatarRef} size={40} />;
  return (
    <GroupAvatar groupId={conv?.groupId ?? ''} isPrivacy={conv?.kind === 'privacy'} size={40} />
  );
}

export const isGroup = (conv?: Conversation): boolean =>
  conv?.kind === 'group' || conv?.kind === 'privacy';
