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
  /** Asks whether somebody is to leave a private group. */
  askToRemove: (member: KickTarget) => void;
}

/** What its messages have to know of a group, and what a press on one of its people does. */
export function useGroupPeople({ conversationId, group, composer, askToRemove }: Options) {
  const { did: selfDid } = useAuth();
  const { isMember, isOwner, isPrivate, self } = group;

  const actions = useLasting({
    askToRemove,

    /** Takes what a sender wrote, which may be no DID at all. */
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

/** For the messages of a group. They are drawn by the list that all conversations share. */
export const GroupPeople = createContext<ReturnType<typeof useGroupPeople> | null>(null);
