import { useSyncExternalStore } from 'react';
import { useDeadlineClock } from '@/hooks/use-deadline-clock';
import { useEveryMinute } from '@/hooks/use-every-minute';
import { useMySignPub } from '@/hooks/use-my-sign-pub';
import { didHex } from '@/lib/did';
import type { Conversation } from '@/services/chat/chat-records';
import {
  getAnnouncementBannerId,
  subscribeAnnouncements,
} from '@/services/groups/announcements/announcement-state';
import { muteBarText } from '@/services/groups/device-store/group-mute-texts';
import { pseudonymFromSignPubHex } from '@/services/groups/privacy/privacy-gk';
import { distinctPseudonym } from '@/services/groups/privacy/shared-pseudonyms';
import { useAuth } from '@/state/chats';
import { useGroupMembers, useGroupRecovering, useMuteAllUntil } from '@/state/groups';
import { useGroup } from './use-group';
import { useGroupRefresh } from './use-group-refresh';
import { useMemberCount } from './use-member-count';

/**
 * What the page of a group's chat shows about the group and the user's role in it. Refreshes the
 * group while the page is open.
 */
export function useGroupConversation(conversation: Conversation) {
  const { did } = useAuth();
  const group = useGroup(conversation);
  const { groupId, isPrivate, isMember, isOwner, membershipText } = group;
  const members = useGroupMembers(isMember ? groupId : '');
  const memberCount = useMemberCount(group);
  const signPub = useMySignPub(isPrivate ? groupId : '');
  // A line from the app may say that somebody has joined or left the group.
  const newestLine = conversation.messages.findLast(({ system }) => system)?.id;
  useGroupRefresh(isMember ? groupId : undefined, isPrivate, newestLine);

  const isRecovering = useGroupRecovering(groupId);
  const muteText = useMuteText({
    muteAllUntil: useMuteAllUntil(groupId),
    myMuteUntil: members.find(({ memberRef }) => didHex(memberRef) === didHex(did))?.muteUntil ?? 0,
    isOwner,
  });

  return {
    ...{ groupId, isPrivate, isMember, isOwner, isRecovering, members, memberCount },
    /** The user's key and pseudonym in a private group, once they are loaded. */
    self: signPub ? { signPub, pseudonym: ownPseudonym(groupId, signPub) } : undefined,
    membershipText,
    muteText: isPrivate ? null : muteText,
    /** Id of an announcement that the user hasn't read yet. */
    bannerId: useSyncExternalStore(subscribeAnnouncements, () =>
      isMember ? getAnnouncementBannerId(did, groupId) : null,
    ),
  };
}

export type GroupState = ReturnType<typeof useGroupConversation>;

const ownPseudonym = (groupId: string, signPub: string): string =>
  distinctPseudonym(groupId, signPub, pseudonymFromSignPubHex(groupId, signPub));

type Mutes = Required<Omit<Parameters<typeof muteBarText>[0], 'now'>>;

/**
 * The text that explains the user's mute, or null. It disappears when the mute ends, and changes at
 * midnight, because it may contain the word "tomorrow".
 */
function useMuteText(mutes: Mutes): string | null {
  // The text that explains the mute depends on the time. The React Compiler would keep the first
  // one.
  'use no memo';
  useEveryMinute();
  useDeadlineClock([mutes.myMuteUntil, mutes.muteAllUntil]);
  return muteBarText(mutes);
}
