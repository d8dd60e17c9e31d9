import { useIsFocused } from 'expo-router';
import { useSyncExternalStore } from 'react';
import { SectionList, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { BoundedCell } from '@/components/ui/boundary';
import { useLetterJumps } from '@/hooks/use-letter-jumps';
import { useT } from '@/i18n/i18n';
import {
  CONTACT_GAP,
  CONTACT_ROW_H,
  type ContactSection,
  contactSections,
  contactSlotLengths,
  filterContacts,
  SECTION_GAP,
} from '@/lib/contacts/contact-sections';
import { type DidHex, didHex } from '@/lib/did';
import { layoutFromLengths } from '@/lib/section-layout';
import { useTabBarInset } from '@/navigation/tab-bar-inset';
import { searchedList } from '@/platform/input/keyboard';
import { useSteadyRows } from '@/platform/list/steady-rows';
import type { Conversation } from '@/services/chat/chat-records';
import { newestMessage } from '@/services/chat/message-order';
import type { Contact } from '@/services/contacts/contact-types';
import type { PeerPresence } from '@/services/store/peer-presence';
import { getConversations, subscribeConversations } from '@/state/chats';
import { type ContactSortMode, useContactSortMode } from '@/state/contact-sort-mode';
import { displayContactName } from '@/state/contacts';
import { C, T } from '@/theme/tokens';
import { AlphaIndexBar } from './alpha-index-bar';
import { Row } from './contacts-tab-row';
import { useContactPresence } from './use-contact-presence';

interface Props {
  contacts: readonly Contact[];
  /** The text to search for, without spaces at its ends. */
  query: string;
}

/** The contacts in the order that the user has chosen, or those that match the search. */
export function ContactList({ contacts, query }: Props) {
  const t = useT();
  const mode = useContactSortMode();
  const found = filterContacts(contacts, query);
  const presence = useContactPresence(found.map(({ did }) => did));
  // The conversations change with every message, so the list follows them only while it is visible
  // and needs them.
  const isWatched = useIsFocused() && mode === 'lastSeen';
  const conversations = useSyncExternalStore(
    isWatched ? subscribeConversations : watchNothing,
    getConversations,
  );
  const lastTs = lastMessageTimes(conversations);
  const sections = contactSections(found, { mode, presence, lastTs, nameOf: displayContactName });

  if (query && sections.length === 0) {
    return (
      <AppText raw style={styles.noMatch}>
        {t('未找到匹配「{k}」的联系人', { k: query })}
      </AppText>
    );
  }
  return (
    <Sections
      // The key remounts the list when the order changes or a search begins, so that it starts at
      // the top.
      key={`${mode} ${query === ''}`}
      sections={sections}
      presence={presence}
      mode={mode}
      hasLetters={mode === 'name' && query === '' && sections.length > 0}
    />
  );
}

interface SectionsProps {
  sections: ContactSection[];
  presence: ReadonlyMap<DidHex, PeerPresence>;
  mode: ContactSortMode;
  hasLetters: boolean;
}

function Sections({ sections, presence, mode, hasLetters }: SectionsProps) {
  const bottom = useTabBarInset();
  const slotAt = layoutFromLengths(contactSlotLengths(sections, mode));
  const { list, letter, jumpTo, onScroll, onScrollBeginDrag } = useLetterJumps(sections, slotAt);
  // In the order of names nobody moves by writing, and the browser itself keeps the rows in place.
  const moving = mode === 'name' ? [] : sections.flatMap(({ data }) => data.map(({ did }) => did));
  useSteadyRows(list, moving, CONTACT_ROW_H);

  return (
    <>
      <SectionList
        ref={list}
        sections={sections}
        keyExtractor={({ did }) => didHex(did)}
        CellRendererComponent={BoundedCell}
        renderItem={({ item }) => <Row contact={item} presence={presence.get(didHex(item.did))} />}
        renderSectionHeader={({ section }) => (
          <SectionHeader title={section.title} isFirst={section === sections[0]} />
        )}
        ItemSeparatorComponent={mode === 'name' ? Gap : null}
        getItemLayout={(_, index) => slotAt(index)}
        initialNumToRender={12}
        maxToRenderPerBatch={5}
        windowSize={5}
        stickySectionHeadersEnabled={false}
        showsVerticalScrollIndicator={mode === 'lastSeen'}
        {...searchedList}
        scrollEventThrottle={16}
        onScroll={hasLetters ? onScroll : undefined}
        onScrollBeginDrag={onScrollBeginDrag}
        contentContainerStyle={{ paddingBottom: bottom }}
        style={styles.list}
      />
      {hasLetters && (
        <AlphaIndexBar
          available={sections.map(({ title }) => title)}
          currentLetter={letter}
          onJump={jumpTo}
          style={{ bottom: bottom + 24, top: 150 }}
        />
      )}
    </>
  );
}

function SectionHeader({ title, isFirst }: { title: string; isFirst: boolean }) {
  if (!title) return null;
  return (
    <View style={[styles.header, !isFirst && styles.laterHeader]}>
      <AppText raw style={styles.letter}>
        {title}
      </AppText>
      <View style={styles.rule} />
    </View>
  );
}

const watchNothing = () => () => {};

const Gap = () => <View style={styles.gap} />;

function lastMessageTimes(conversations: readonly Conversation[]): Map<DidHex, number> {
  return new Map(
    conversations.flatMap(({ did, messages }) => {
      const ts = newestMessage(messages)?.ts;
      return did && ts !== undefined ? [[didHex(did), ts] as const] : [];
    }),
  );
}

const styles = StyleSheet.create({
  list: { flex: 1 },
  noMatch: {
    ...T.hint,
    color: C.textSecondary,
    marginTop: 40,
    paddingHorizontal: 20,
    textAlign: 'center',
  },
  header: { marginHorizontal: 20, paddingBottom: 4 },
  laterHeader: { paddingTop: SECTION_GAP },
  letter: { ...T.captionMedium, color: C.textSecondary, lineHeight: 15.6, marginBottom: 8 },
  rule: { backgroundColor: C.dividerAlt, height: 1 },
  gap: { height: CONTACT_GAP },
});
