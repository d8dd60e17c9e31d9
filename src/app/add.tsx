import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { NewChatRow } from '@/components/contacts/new-chat-row';
import { RouteSheet } from '@/components/contacts/route-sheet';
import { useIdentitySearch } from '@/components/contacts/use-identity-search';
import { AppText } from '@/components/ui/app-text';
import { BoundedCell } from '@/components/ui/boundary';
import { EmptyStateBlock } from '@/components/ui/empty-state-block';
import { SearchField } from '@/components/ui/search-field';
import { useIsOpen } from '@/hooks/use-is-open';
import { newChatItems } from '@/lib/contacts/new-chat-items';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { contactExists } from '@/services/contacts/contact-exists';
import { addConversation, useAuth } from '@/state/chats';
import { hydrateContactIdentities, useContacts } from '@/state/contacts';
import { C, S, T } from '@/theme/tokens';

/**
 * Starts a chat with a contact, or with anybody found by name or DID. It also leads to the pages
 * for a new group or contact.
 */
export default function NewChatScreen() {
  const [query, setQuery] = useState('');
  const { error, isChecking, start, startByDid, clearError } = useStart();
  const { hasFailed, ...search } = useIdentitySearch(query);
  const items = newChatItems({ query, contacts: useContacts(), ...search });

  useEffect(() => {
    hydrateContactIdentities().catch(logFailure('[contacts] 联系人资料刷新失败:'));
  }, []);

  function edit(text: string): void {
    setQuery(text);
    clearError();
  }

  return (
    <RouteSheet title="新建聊天" share={0.82} blur>
      <SearchField
        value={query}
        onChangeText={edit}
        placeholder="搜索 DID/用户名"
        style={styles.search}
      />
      {error && (
        <AppText role="alert" style={styles.error}>
          {error}
        </AppText>
      )}
      <FlatList
        data={items}
        keyExtractor={({ id }) => id}
        CellRendererComponent={BoundedCell}
        renderItem={({ item }) => (
          <NewChatRow
            item={item}
            isChecking={isChecking}
            onStartByDid={startByDid}
            onStart={start}
          />
        )}
        extraData={isChecking}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={styles.list}
        ListEmptyComponent={
          <View style={styles.empty}>
            <EmptyStateBlock title={hasFailed ? '网络错误，请重试' : '没有找到相关结果'} />
          </View>
        }
      />
    </RouteSheet>
  );
}

/** Replaces this screen, so that Back leads from the chat to the list of chats. */
function openChat(did: Did, name?: string): void {
  router.replace({ pathname: '/chat/[id]', params: { id: addConversation(did, name) } });
}

/**
 * Starts a chat, except with the user's own DID or with a typed one that isn't registered, because
 * nobody would read the messages.
 */
function useStart() {
  const { did: own } = useAuth();
  const [error, setError] = useState<string>();
  const [isChecking, setChecking] = useState(false);
  const isOpen = useIsOpen();

  function start(did: Did, name?: string): void {
    if (bodyOf(did) === bodyOf(own)) setError('不能与自己聊天');
    else openChat(did, name);
  }

  async function startByDid(did: Did): Promise<void> {
    if (isChecking) return;
    setChecking(true);
    setError(undefined);
    const exists = await contactExists(did).catch(logFailure('[contacts] DID 校验失败:'));
    if (!isOpen()) return;
    setChecking(false);
    if (exists) start(did);
    else if (exists === false) setError('该 DID 未注册，无法发起聊天');
    else setError('校验失败，请检查网络后重试');
  }

  return { error, isChecking, start, startByDid, clearError: () => setError(undefined) };
}

const styles = StyleSheet.create({
  search: { marginBottom: S.sm, marginHorizontal: S.lg },
  error: { ...T.caption, color: C.danger, marginBottom: S.sm, marginHorizontal: S.lg },
  list: { flexGrow: 1 },
  empty: { flex: 1 },
});
