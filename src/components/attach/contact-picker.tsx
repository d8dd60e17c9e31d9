import { memo, useState } from 'react';
import { type Animated, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { FORWARD_AVATAR, ForwardAvatarShell, ForwardRow } from '@/components/chat/forward-row';
import { AppText } from '@/components/ui/app-text';
import { SearchField } from '@/components/ui/search-field';
import { contactLines } from '@/lib/contacts/contact-lines';
import { filterContacts } from '@/lib/contacts/contact-sections';
import { groupByInitial } from '@/lib/name-initial';
import type { Contact } from '@/services/contacts/contact-types';
import { displayContactName, useContacts } from '@/state/contacts';
import { C, S } from '@/theme/tokens';
import { ContactsByLetter } from './contacts-by-letter';

interface Props {
  onPick: (contact: Contact) => void;
  /** Moves the index letters, so that they stay in the middle of the visible part of the list. */
  indexBarShift?: number | Animated.AnimatedInterpolation<number>;
  onSearchFocus?: () => void;
  bottomPadding?: number;
}

/** The list of all contacts, with a search field, for picking one. */
export function ContactPickerView({ onPick, onSearchFocus, ...list }: Props) {
  const [search, setSearch] = useState('');
  const sections = groupByInitial(filterContacts(useContacts(), search), displayContactName);

  return (
    <View style={styles.picker}>
      <SearchField
        variant="pill"
        value={search}
        onChangeText={setSearch}
        onFocus={onSearchFocus}
        placeholder="搜索"
        style={styles.search}
      />
      {sections.length === 0 ? (
        <AppText style={styles.empty}>
          {search.trim() ? '无结果' : '还没有联系人，先去添加'}
        </AppText>
      ) : (
        <ContactsByLetter
          sections={sections}
          renderRow={(contact) => <ContactRow c={contact} onPick={onPick} />}
          headerHeight={25}
          {...list}
        />
      )}
    </View>
  );
}

interface RowProps {
  c: Contact;
  onPick: (contact: Contact) => void;
}

export const ContactRow = memo(({ c, onPick }: RowProps) => {
  const { title, sub } = contactLines(c);
  return (
    <ForwardRow
      avatar={
        <ForwardAvatarShell>
          <Avatar did={c.did} avatarRef={c.avatarRef} size={FORWARD_AVATAR} />
        </ForwardAvatarShell>
      }
      title={title}
      subtitle={sub ?? undefined}
      selectMode={false}
      checked={false}
      divider={false}
      onPress={() => onPick(c)}
    />
  );
});

const styles = StyleSheet.create({
  picker: { flex: 1 },
  search: { marginBottom: S.md, marginHorizontal: S.lg },
  empty: {
    color: C.textTertiary,
    fontSize: 13,
    lineHeight: 18,
    marginTop: 40,
    textAlign: 'center',
  },
});
