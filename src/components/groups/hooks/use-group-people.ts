import { router } from 'expo-router';
import { createContext } from 'react';
import type { useConversationComposer } from '@/components/chat/hooks/use-conversation-composer';
import type { KickTarget } from '@/components/groups/manage/privacy-kick-sheet';
import { didHex, typedDid } from '@/lib/did';
import { useLasting } from '@/lib/use-lasting';
import type { MentionCandidate } from '@/services/chat/codecs/mentions';
import { addConversation, useAuth } from '@/state/chats';
import type { GroupState } from './use-group-conversation';

interface Options {
  conversationId: string;
  group: GroupState;
  composer: ReturnType<typeof useConversationComposer>;
  /** Opens the sheet in which this user, as the owner of a private group, can remove the member. */
  askToRemove: (member: KickTarget) => void;
}

/**
 * What a group's messages need to know about the group, and the actions for presses on its members.
 */
export function useGroupPeople({ conversationId, group, composer, askToRemove }: Options) {
  const { did: selfDid } = useAuth();
  const { isMember, isOwner, isPrivate, self } = group;

  const actions = useLasting({
    askToRemove,

    /**
     * Opens the profile of a mentioned person. `text` comes from the sender and may not be a DID.
     */
    openMentioned(text: string): void {
      const did = typedDid(text);
      if (!did) return;
      const params = { sourceGroupConversation: conversationId };
      if (didHex(did) === didHex(selfDid)) router.push({ pathname: '/profile', params });
      else {
        const id = addConversation(did);
        router.push({ pathname: '/contact/[id]', params: { ...params, id } });
      }
    },

    mention(person: MentionCandidate): void {
      composer.mentions.add(person);
      composer.focus();
    },
  });

  return {
    ...{ isMember, isOwner, isPrivate, ...actions },
    ...{ selfSignPub: self?.signPub, selfPseudonym: self?.pseudonym },
  };
}

/**
 * Passes the result of `useGroupPeople` to the group's message rows. This is a context because the
 * list around the rows is the same for all conversations.
 */
export const GroupPeople = createContext<ReturnType<typeof useGroupPeople> | null>(null);
