import { FlatList, StyleSheet } from 'react-native';
import { ContactsByLetter } from '@/components/attach/contacts-by-letter';
import { Avatar } from '@/components/avatar/avatar';
import { GroupAvatar } from '@/components/avatar/group-avatar';
import { FORWARD_AVATAR, ForwardAvatarShell, ForwardRow } from '@/components/chat/forward-row';
import { BoundedCell } from '@/components/ui/boundary';
import { EmptyHint } from '@/components/ui/empty-hint';
import { usePersonAvatar } from '@/hooks/use-person';
import { contactLines } from '@/lib/contacts/contact-lines';
import { type Did, didHex } from '@/lib/did';
import { groupByInitial } from '@/lib/name-initial';
import { searchedList } from '@/platform/input/keyboard';
import type { Conversation } from '@/services/chat/chat-records';
import type { Contact } from '@/services/contacts/contact-types';
import { displayContactName } from '@/state/contacts';

interface Picking<Item> {
  /** Whether several recipients can be picked. A press then selects or deselects one. */
  selectMode: boolean;
  /** Ids of conversations, or the DIDs of contacts without their prefix. */
  selected: ReadonlySet<string>;
  onPress: (item: Item) => void;
}

interface ChatsProps extends Picking<Conversation> {
  chats: readonly Conversation[];
  titleOf: (chat: Conversation) => string;
}

export const ForwardChats = ({ chats, titleOf, selectMode, selected, onPress }: ChatsProps) => (
  <FlatList
    data={chats}
    keyExtractor={({ id }) => id}
    {...searchedList}
    ListEmptyComponent={<EmptyHint style={styles.empty}>没有可转发的会话</EmptyHint>}
    CellRendererComponent={BoundedCell}
    renderItem={({ item, index }) => (
      <ForwardRow
        avatar={<ChatAvatar chat={item} />}
        title={titleOf(item)}
        selectMode={selectMode}
        checked={selected.has(item.id)}
        last={index === chats.length - 1}
        onPress={() => onPress(item)}
      />
    )}
    style={styles.list}
  />
);

interface ContactsProps extends Picking<Contact> {
  contacts: readonly Contact[];
  hasIndexBar: boolean;
}

export function ForwardContacts({ contacts, hasIndexBar, ...picking }: ContactsProps) {
  const { selectMode, selected, onPress } = picking;
  if (contacts.length === 0) {
    return <EmptyHint style={[styles.list, styles.empty]}>没有可转发的联系人</EmptyHint>;
  }
  return (
    <ContactsByLetter
      sections={groupByInitial(contacts, displayContactName)}
      headerHeight={36.6}
      hasIndexBar={hasIndexBar}
      renderRow={(contact) => {
        const { title, sub } = contactLines(contact);
        return (
          <ForwardRow
            avatar={<PersonAvatar did={contact.did} />}
            title={title}
            subtitle={sub ?? undefined}
            selectMode={selectMode}
            checked={selected.has(didHex(contact.did))}
            divider={false}
            onPress={() => onPress(contact)}
          />
        );
      }}
    />
  );
}

const ChatAvatar = ({ chat: { kind = 'direct', groupId = '', did } }: { chat: Conversation }) =>
  kind === 'direct' ? (
    <PersonAvatar did={did} />
  ) : (
    <GroupAvatar groupId={groupId} size={FORWARD_AVATAR} isPrivacy={kind === 'privacy'} />
  );

const PersonAvatar = ({ did }: { did: Did }) => (
  <ForwardAvatarShell>
    <Avatar {...usePersonAvatar(did)} size={FORWARD_AVATAR} />
  </ForwardAvatarShell>
);

const styles = StyleSheet.create({ list: { flex: 1 }, empty: { marginTop: 40 } });
