import type { useConversationComposer } from '@/components/chat/hooks/use-conversation-composer';
import { usePersonNameResolver } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { receivedDid } from '@/lib/received-values';
import type { MentionCandidate } from '@/services/chat/codecs/mentions';
import { mentionCandidates } from '@/services/chat/view/mention-candidates';
import { nameForOthers } from '@/services/contacts/peer-profiles';
import { useAuth } from '@/state/chats';
import type { GroupState } from './use-group-conversation';

/**
 * The members that are offered after an "@" in the text. Private groups offer nobody, because their
 * members can't see who the others are.
 */
export function useGroupMentions(
  { mentions, editing, focus }: ReturnType<typeof useConversationComposer>,
  { members, isOwner, isPrivate }: GroupState,
) {
  const t = useT();
  const { did: selfDid } = useAuth();
  const nameOf = usePersonNameResolver();
  const { query } = mentions;
  const isAsked = query !== undefined && !isPrivate && !editing;

  return {
    candidates: isAsked
      ? mentionCandidates({
          ...{ members, query, selfDid, isOwner, nameOf },
          allLabel: t('所有人'),
        })
      : [],

    /**
     * Inserts the member's public name. The user's own private remark for them must not reach the
     * others.
     */
    onPickMention({ did, label }: MentionCandidate): void {
      const person = receivedDid(did);
      mentions.pick({ did, label: person ? nameForOthers(person) : label });
      // In browsers, the tap on the list of members has taken the focus from the text field.
      focus();
    },
  };
}
