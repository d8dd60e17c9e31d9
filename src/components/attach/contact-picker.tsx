import { memo, useState } from 'react';
import { Animated, SectionList, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { FORWARD_AVATAR, ForwardAvatarShell, ForwardRow } from '@/components/chat/forward-row';
import { AlphaIndexBar } from '@/components/contacts/alpha-index-bar';
import { AppText } from '@/components/ui/app-text';
import { SearchField } from '@/components/ui/search-field';
import { useLetterJumps } from '@/hooks/use-letter-jumps';
import { contactLines } from '@/lib/contact-lines';
import { didHex } from '@/lib/did';
import { groupByInitial } from '@/lib/name-initial';
import { layoutFromLengths, sectionSlotLengths } from '@/lib/section-layout';
import type { Contact } from '@/services/contacts/contact-types';
import { displayContactName, useContacts } from '@/state/contacts';
import { C, S } from '@/theme/tokens';

// The list draws these lengths, and so can go to a letter without measuring.
const HEADER_H = 25;
const ROW_H = 32 + FORWARD_AVATAR;

interface Props {
  onPick: (contact: Contact) => void;
  /** Keeps the letters in the middle of what is visible of the list. */
  indexBarShift?: number | Animated.AnimatedInterpolation<number>;
  onSearchFocus?: () => void;
}

/** All contacts, of which one can be picked. */
export function ContactPickerView({ onPick, indexBarShift = 0, onSearchFocus }: Props) {
  const [search, setSearch] = useState('');
  const sections = groupByInitial(matches(useContacts(), search), displayContactName);
  const counts = sections.map(({ data }) => data.length);
  const slotAt = layoutFromLengths(
    sectionSlotLengths({ counts, rowH: ROW_H, sepH: 0, headerH: () => HEADER_H }),
  );
  const { list, letter, jumpTo, onScroll, onScrollBeginDrag } = useLetterJumps(sections, slotAt);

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
        <View style={styles.list}>
          <SectionList
            ref={list}
            sections={sections}
            keyExtractor={({ did }) => didHex(did)}
            renderItem={({ item }) => <ContactRow c={item} onPick={onPick} />}
            renderSectionHeader={({ section }) => <SectionHeader title={section.title} />}
            getItemLayout={(_, index) => slotAt(index)}
            initialNumToRender={16}
            keyboardShouldPersistTaps="always"
            onScroll={onScroll}
            onScrollBeginDrag={onScrollBeginDrag}
            scrollEventThrottle={16}
            showsVerticalScrollIndicator={false}
            stickySectionHeadersEnabled={false}
          />
          <Animated.View style={[styles.letters, { transform: [{ translateY: indexBarShift }] }]}>
            <AlphaIndexBar
              available={sections.map(({ title }) => title)}
              currentLetter={letter}
              onJump={jumpTo}
              style={styles.letterBar}
            />
          </Animated.View>
        </View>
      )}
    </View>
  );
}

/** By the shown name, the username or a part of the DID. */
function matches(contacts: readonly Contact[], search: string): readonly Contact[] {
  const wanted = search.trim().toLowerCase();
  if (!wanted) return contacts;
  return contacts.filter((contact) =>
    [displayContactName(contact), contact.username, didHex(contact.did)].some((text) =>
      text?.toLowerCase().includes(wanted),
    ),
  );
}

const SectionHeader = ({ title }: { title: string }) => (
  <View style={styles.header}>
    <AppText raw style={styles.letter}>
      {title}
    </AppText>
    <View style={styles.rule} />
  </View>
);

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
  list: { flex: 1 },
  letters: { bottom: 0, pointerEvents: 'box-none', position: 'absolute', right: 0, top: 0 },
  letterBar: { bottom: 0, top: 0 },
  header: { height: HEADER_H, justifyContent: 'space-between', marginHorizontal: S.lg },
  letter: { color: C.textTertiary, fontSize: 13, fontWeight: '500', lineHeight: 18 },
  rule: { backgroundColor: C.divider, height: 1 },
});
