import { router, useFocusEffect } from 'expo-router';
import { useCallback, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { ContactList } from '@/components/contacts/contact-list';
import { ContactSortMenu } from '@/components/contacts/contact-sort-menu';
import { HEADER_H, HeaderButton, TabHeader } from '@/components/home/tab-header';
import { IconPersonAddFill20, IconSortDesc19 } from '@/components/icons';
import { Screen } from '@/components/ui/screen';
import { SearchField } from '@/components/ui/search-field';
import { StateIllustration } from '@/components/ui/state-illustration';
import { logFailure } from '@/lib/errors';
import { useTabBarInset } from '@/navigation/tab-bar-inset';
import { useAuth } from '@/state/chats';
import {
  CONTACT_SORT_MODES,
  hydrateContactSortMode,
  useContactSortMode,
} from '@/state/contact-sort-mode';
import { hydrateContactIdentities, useContacts, useContactsLoadedFor } from '@/state/contacts';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C } from '@/theme/tokens';

/** All contacts of the signed-in identity, and whether they are online. */
export default function ContactsScreen() {
  const contacts = useContacts();
  const isLoaded = useContactsLoadedFor(useAuth().did);
  const [search, setSearch] = useState('');
  const [isSortOpen, setSortOpen] = useState(false);
  const { top } = useSafeAreaInsets();
  const mode = useContactSortMode();
  const order = CONTACT_SORT_MODES.find((choice) => choice.mode === mode);

  useFocusEffect(
    useCallback(() => {
      hydrateContactIdentities().catch(logFailure('[contacts] 联系人资料刷新失败:'));
      hydrateContactSortMode().catch(logFailure('[contacts] 排序方式读取失败:'));
      // Opening a chat or another tab ends the search, so that the user later sees the whole list
      // again.
      return () => setSearch('');
    }, []),
  );

  return (
    <Screen>
      <TabHeader title="联系人">
        <HeaderButton label={order?.label ?? ''} onPress={() => setSortOpen(true)}>
          <IconSortDesc19 color={C.inkAccent} />
        </HeaderButton>
        <HeaderButton label="添加联系人" onPress={() => router.push('/contact-add')}>
          <IconPersonAddFill20 color={C.inkAccent} />
        </HeaderButton>
      </TabHeader>
      <SearchField
        variant="pill"
        value={search}
        onChangeText={setSearch}
        placeholder="搜索"
        style={styles.search}
      />
      <ContactList contacts={contacts} query={search.trim()} />
      {isLoaded && contacts.length === 0 && search.trim() === '' && <NoContacts />}
      <ContactSortMenu
        visible={isSortOpen}
        top={top + HEADER_H}
        onClose={() => setSortOpen(false)}
      />
    </Screen>
  );
}

function NoContacts() {
  const { top } = useSafeAreaInsets();
  return (
    <View style={[styles.empty, { bottom: useTabBarInset(), top }]}>
      <StateIllustration
        source={STATE_ILLUSTRATION.contactsEmpty}
        size={240}
        gap={16}
        resizeMode="cover"
        title="还没有联系人"
        sub="点右上角 + 添加联系人"
      />
    </View>
  );
}

const styles = StyleSheet.create({
  search: { marginBottom: 8, marginHorizontal: 20 },
  empty: {
    alignItems: 'center',
    justifyContent: 'center',
    left: 0,
    pointerEvents: 'none',
    position: 'absolute',
    right: 0,
  },
});
