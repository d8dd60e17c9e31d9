import { router } from 'expo-router';
import { SectionList, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { useGroup } from '@/components/groups/hooks/use-group';
import { BoundedCell } from '@/components/ui/boundary';
import { EmptyStateBlock } from '@/components/ui/empty-state-block';
import { Spinner } from '@/components/ui/spinner';
import { useMessageSearch } from '@/hooks/use-message-search';
import { usePersonName } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { didHex, shortDid } from '@/lib/did';
import { personName } from '@/lib/person-name';
import { groupHitsByConversation, type HitGroup, matchesKeyword } from '@/lib/search/hit-groups';
import { hitCountLabel } from '@/lib/search/hit-labels';
import { formatListTime } from '@/lib/time-format';
import { searchedList } from '@/platform/input/keyboard';
import type { Conversation } from '@/services/chat/chat-records';
import type { Contact } from '@/services/contacts/contact-types';
import {
  addConversation,
  conversationSessionId,
  requestLocate,
  useAuth,
  useConversations,
} from '@/state/chats';
import { useContacts } from '@/state/contacts';
import { getPref } from '@/state/conv-prefs';
import { useGroupMembers, useMyGroups } from '@/state/groups';
import { usePrivacyMemberCount } from '@/state/privacy-member-count';
import { putSearchedKeyword } from '@/state/searched-keyword';
import { S } from '@/theme/tokens';
import { ConversationAvatar, isGroup } from './conversation-avatar';
import { GlobalSearchRow, SearchCardRow, SearchGroupTitle } from './search-rows';

const HITS_MAX = 50;

/** Contacts, groups and messages that match the keyword. `kw` must have no spaces around it. */
export function GlobalSearchResults({ kw }: { kw: string }) {
  const found = useMessageSearch(kw, { limit: HITS_MAX });
  const contacts = useContacts().filter((contact) => isContactFound(contact, kw));
  const conversations = useConversations();
  const myGroups = useMyGroups();
  // Whether this is a deleted conversation of a group that the user isn't in any more. Members
  // still find a deleted one, because it leads back into the group.
  const isLeftover = ({ id, groupId }: Conversation): boolean =>
    getPref(conversationSessionId(id) ?? '').deleted &&
    !myGroups.some((group) => group.groupId === groupId);
  const groups = conversations.filter(
    (conv) => isGroup(conv) && matchesKeyword(conv.name, kw) && !isLeftover(conv),
  );
  const searching = <Spinner size="large" style={styles.spinner} />;
  if (!found) return searching;

  const byId = new Map(conversations.map((conv) => [conv.id, conv]));
  const chats = groupHitsByConversation(found.hits);
  const sections = [
    {
      title: '联系人',
      data: contacts.map((contact) => <ContactHitRow key={contact.did} contact={contact} />),
    },
    { title: '群聊', data: groups.map((conv) => <GroupHitRow key={conv.id} conv={conv} />) },
    {
      title: '聊天记录',
      data: chats.map((group) => (
        <ChatHitRow key={group.convId} group={group} kw={kw} conv={byId.get(group.convId)} />
      )),
    },
  ].filter(({ data }) => data.length > 0);

  if (sections.length === 0) {
    return found.keyword === kw ? <EmptyStateBlock title="没有找到相关结果" /> : searching;
  }
  return (
    <SectionList
      sections={sections}
      keyExtractor={({ key }) => String(key)}
      renderSectionHeader={({ section }) => (
        <View style={styles.title}>
          <SearchGroupTitle>{section.title}</SearchGroupTitle>
        </View>
      )}
      CellRendererComponent={BoundedCell}
      renderItem={({ item, index, section }) => (
        <SearchCardRow isFirst={index === 0} isLast={index === section.data.length - 1}>
          {item}
        </SearchCardRow>
      )}
      renderSectionFooter={() => <View style={styles.gap} />}
      stickySectionHeadersEnabled={false}
      {...searchedList}
      contentContainerStyle={styles.content}
    />
  );
}

const isContactFound = ({ remark, nickname, username, did }: Contact, kw: string): boolean =>
  [remark, nickname, personName({ username }, ''), did].some((text) => matchesKeyword(text, kw));

function ContactHitRow({ contact }: { contact: Contact }) {
  const { did, avatarRef, username } = contact;
  const title = personName(contact, shortDid(did));
  const handle = personName({ username }, '');
  return (
    <GlobalSearchRow
      avatar={<Avatar did={did} avatarRef={avatarRef} size={40} />}
      title={title}
      subtitle={handle && handle !== title ? handle : didHex(did)}
      onPress={() =>
        router.push({ pathname: '/contact/[id]', params: { id: addConversation(did) } })
      }
    />
  );
}

function GroupHitRow({ conv }: { conv: Conversation }) {
  const t = useT();
  const count = useMemberCount(conv);
  const { membershipText } = useGroup(conv);
  // The number of members is 0 until it is known.
  const members = count > 0 ? t('{count} 位成员', { count }) : '';
  return (
    <GlobalSearchRow
      avatar={<ConversationAvatar conv={conv} />}
      title={conv.name || t('群聊')}
      subtitle={membershipText ? t(membershipText) : members}
      onPress={() => openConversation(conv.id, conv)}
    />
  );
}

function useMemberCount({ kind, groupId = '' }: Conversation): number {
  const { did } = useAuth();
  const members = useGroupMembers(groupId);
  const privacyCount = usePrivacyMemberCount(did, groupId, kind === 'privacy');
  if (kind === 'privacy') return privacyCount;
  return members.filter(({ status }) => status === 'active').length;
}

interface ChatHitRowProps {
  group: HitGroup;
  kw: string;
  conv?: Conversation;
}

/** One row for each conversation, however many of its messages match. */
function ChatHitRow({ group, kw, conv }: ChatHitRowProps) {
  const t = useT();
  const { convId, peerDid, convName, latest, count } = group;
  const peerName = usePersonName(peerDid, convName || shortDid(peerDid));

  function open(): void {
    if (count > 1) {
      putSearchedKeyword(convId, kw);
      router.push({ pathname: '/search-hits', params: { convId } });
    } else {
      requestLocate(convId, latest.id);
      openConversation(convId, conv);
    }
  }

  return (
    <GlobalSearchRow
      avatar={<ConversationAvatar conv={conv} peerDid={peerDid} />}
      title={isGroup(conv) ? conv?.name || convName || t('群聊') : peerName}
      subtitle={latest.searchText}
      highlight={kw}
      isFile={latest.isFile}
      trailing={hitCountLabel(t, count) ?? formatListTime(latest.ts)}
      onPress={open}
    />
  );
}

function openConversation(id: string, conv?: Conversation): void {
  router.push({ pathname: isGroup(conv) ? '/group/[id]' : '/chat/[id]', params: { id } });
}

const styles = StyleSheet.create({
  spinner: { marginTop: S.xxl },
  content: { paddingBottom: S.md, paddingTop: S.sm },
  title: { paddingBottom: S.sm },
  gap: { height: S.sm },
});
