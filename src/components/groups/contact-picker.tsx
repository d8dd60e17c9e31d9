import { useState } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { ContactPickRow, TEXT_INSET } from '@/components/contacts/pick-row';
import { useSelection } from '@/components/contacts/use-selection';
import { AppText } from '@/components/ui/app-text';
import { BoundedCell } from '@/components/ui/boundary';
import { EmptyHint } from '@/components/ui/empty-hint';
import { Screen } from '@/components/ui/screen';
import { SearchField } from '@/components/ui/search-field';
import { TextButton } from '@/components/ui/text-button';
import { filterContacts } from '@/lib/contacts/contact-sections';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { searchedList } from '@/platform/input/keyboard';
import { useAuth } from '@/state/chats';
import { useContacts, useContactsLoadedFor } from '@/state/contacts';
import { C, S, T } from '@/theme/tokens';

const MAX = 500;
const ALL_TAKEN = '联系人都已在群里';

interface Props {
  title: string;
  /** Label of the button in the navigation bar. */
  action: string;
  /** Contacts that can't be picked. */
  except?: ReadonlySet<DidHex>;
  isBusy?: boolean;
  /** Receives the contacts in the order in which they were picked. */
  onDone: (picked: readonly Did[]) => void;
}

export function ContactPicker({ title, action, except, isBusy = false, onDone }: Props) {
  const [search, setSearch] = useState('');
  const { selection, toggle } = useSelection({ max: MAX });
  const isFree = (did: Did): boolean => !except?.has(bodyOf(did));
  const contacts = useContacts();
  const isLoaded = useContactsLoadedFor(useAuth().did);
  const found = filterContacts(contacts, search).filter(({ did }) => isFree(did));
  const picked = selection.filter(isFree);

  return (
    <Screen
      title={title}
      edges={['top', 'bottom']}
      background={C.white}
      right={
        <TextButton
          label={action}
          disabled={picked.length === 0 || isBusy}
          onPress={() => onDone(picked)}
        />
      }
    >
      <SearchField
        value={search}
        onChangeText={setSearch}
        placeholder="搜索 DID/用户名"
        style={styles.search}
      />
      <View style={styles.head}>
        <AppText role="heading" style={styles.note}>
          {found.length > 0 ? '联系人' : ''}
        </AppText>
        <AppText raw style={styles.note}>{`${picked.length}/${MAX}`}</AppText>
      </View>
      <FlatList
        data={found}
        keyExtractor={({ did }) => bodyOf(did)}
        {...searchedList}
        windowSize={5}
        ItemSeparatorComponent={Rule}
        CellRendererComponent={BoundedCell}
        renderItem={({ item }) => (
          <ContactPickRow contact={item} selected={picked.includes(item.did)} onPress={toggle} />
        )}
        ListEmptyComponent={
          isLoaded ? (
            <EmptyHint style={styles.nobody}>
              {search.trim()
                ? '无结果'
                : contacts.length > 0
                  ? ALL_TAKEN
                  : '还没有联系人，先去添加'}
            </EmptyHint>
          ) : null
        }
        style={styles.list}
      />
    </Screen>
  );
}

const Rule = () => <View style={styles.rule} />;

const styles = StyleSheet.create({
  search: { marginHorizontal: S.lg, marginTop: S.xs },
  head: {
    flexDirection: 'row',
    justifyContent: 'space-between',
    paddingHorizontal: S.lg,
    paddingVertical: S.sm,
  },
  note: { ...T.caption, color: C.textSecondary },
  list: { flex: 1 },
  rule: { backgroundColor: C.divider, height: StyleSheet.hairlineWidth, marginLeft: TEXT_INSET },
  nobody: { marginTop: 48 },
});
