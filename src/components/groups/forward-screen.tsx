import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Screen, ScreenMessage } from '@/components/ui/screen';
import { SearchField } from '@/components/ui/search-field';
import { TextButton } from '@/components/ui/text-button';
import { Toast } from '@/components/ui/toast';
import { useBackPress } from '@/hooks/use-back-press';
import { useIdSelection } from '@/hooks/use-message-selection';
import { usePersonNameResolver } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { filterContacts } from '@/lib/contacts/contact-sections';
import { didHex } from '@/lib/did';
import { goBack } from '@/navigation/go-back';
import { KeyboardStickyView } from '@/platform/input/keyboard-area';
import type { Conversation } from '@/services/chat/chat-records';
import { useConversations } from '@/state/chats';
import { displayContactName, useContacts } from '@/state/contacts';
import { C, S } from '@/theme/tokens';
import { type Dimension, DimensionTabs, ForwardNoteBar } from './forward-bars';
import { ForwardChats, ForwardContacts } from './forward-lists';
import type { ForwardParams } from './forward-payload';
import { GroupMembershipGate } from './group-membership-gate';
import { useMayWrite } from './hooks/use-may-write';
import { useForwarding } from './use-forwarding';

/** The forward screen for a group's invitation, which only members of the group may share. */
export function GroupInviteForwardRoute({ groupId, params }: Props & { groupId: string }) {
  const conversation = useConversations().find((entry) => entry.groupId === groupId);
  if (!conversation) return <ScreenMessage title="">群组不存在</ScreenMessage>;
  return (
    <GroupMembershipGate id={conversation.id}>
      <GroupInviteForwardScreen params={{ ...params, name: conversation.name }} />
    </GroupMembershipGate>
  );
}

interface Props {
  params: ForwardParams;
}

/**
 * Sends a contact card, a group's invitation or messages to the chats or contacts that the user
 * picks here.
 */
export function GroupInviteForwardScreen({ params }: Props) {
  const t = useT();
  const { bottom } = useSafeAreaInsets();
  const { toast, send } = useForwarding(params);
  const [dimension, setDimension] = useState<Dimension>('chats');
  const [search, setSearch] = useState('');
  const [note, setNote] = useState('');
  const { selectMode, selectedIds: selected, enter, exit, toggle } = useIdSelection<string>();
  const isNoneSelected = selected.size === 0;

  const wanted = search.trim().toLowerCase();
  const titleOf = useChatTitle();
  // Empty chats come last: opening somebody's profile already creates one.
  const conversations = useConversations()
    .filter(useMayWrite())
    .sort((a, b) => Number(isEmpty(a)) - Number(isEmpty(b)));
  const chats = conversations.filter((chat) => titleOf(chat).toLowerCase().includes(wanted));
  const friends = useContacts().filter(({ state }) => state !== 'blocked');
  const contacts = filterContacts(friends, wanted);

  useBackPress(selectMode, leaveSelectMode);

  function leaveSelectMode(): void {
    exit();
    setNote('');
  }

  function sendToSelected(): void {
    // Includes selected recipients that the current search hides.
    const recipients =
      dimension === 'chats'
        ? [...selected].flatMap((id) => conversations.find((chat) => chat.id === id) ?? [])
        : friends.filter(({ did }) => selected.has(didHex(did)));
    send(recipients, t('{count} 个会话', { count: recipients.length }), note);
  }

  return (
    <Screen
      title={selectMode ? t('{count} 已选', { count: selected.size }) : '转发给'}
      left={
        <TextButton
          label="取消"
          color={C.textSlate}
          onPress={selectMode ? leaveSelectMode : goBack}
        />
      }
      right={
        selectMode ? (
          <TextButton label="完成" disabled={isNoneSelected} onPress={sendToSelected} />
        ) : (
          <TextButton label="选择" onPress={() => enter()} />
        )
      }
    >
      <SearchField
        variant="pill"
        value={search}
        onChangeText={setSearch}
        placeholder="搜索"
        style={styles.search}
      />
      <View style={styles.list}>
        {dimension === 'chats' ? (
          <ForwardChats
            {...{ chats, titleOf, selectMode, selected }}
            onPress={(chat) => (selectMode ? toggle(chat.id) : send([chat], titleOf(chat), note))}
          />
        ) : (
          <ForwardContacts
            {...{ contacts, selectMode, selected }}
            hasIndexBar={wanted === ''}
            onPress={(contact) =>
              selectMode
                ? toggle(didHex(contact.did))
                : send([contact], displayContactName(contact), note)
            }
          />
        )}
      </View>
      {selectMode ? (
        <KeyboardStickyView offset={{ closed: 0, opened: bottom }}>
          <ForwardNoteBar
            value={note}
            onChangeText={setNote}
            onSend={sendToSelected}
            disabled={isNoneSelected}
            bottomInset={bottom}
          />
        </KeyboardStickyView>
      ) : (
        <DimensionTabs value={dimension} onChange={setDimension} bottomInset={bottom} />
      )}
      <Toast {...toast} />
    </Screen>
  );
}

const isEmpty = ({ messages, hasMore }: Conversation): boolean => messages.length === 0 && !hasMore;

function useChatTitle(): (chat: Conversation) => string {
  const t = useT();
  const nameOf = usePersonNameResolver();
  return ({ groupId, name, did }) => (groupId ? name || t('群聊') : nameOf(did));
}

const styles = StyleSheet.create({
  search: { marginBottom: S.sm, marginHorizontal: S.lg },
  list: { flex: 1 },
});
