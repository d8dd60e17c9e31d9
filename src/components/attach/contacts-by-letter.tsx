import type { ReactElement } from 'react';
import { Animated, SectionList, StyleSheet, View } from 'react-native';
import { FORWARD_AVATAR } from '@/components/chat/forward-row';
import { AlphaIndexBar } from '@/components/contacts/alpha-index-bar';
import { AppText } from '@/components/ui/app-text';
import { BoundedCell } from '@/components/ui/boundary';
import { useLetterJumps } from '@/hooks/use-letter-jumps';
import { didHex } from '@/lib/did';
import type { InitialSection } from '@/lib/name-initial';
import { layoutFromLengths, sectionSlotLengths } from '@/lib/section-layout';
import type { Contact } from '@/services/contacts/contact-types';
import { C, S } from '@/theme/tokens';

const ROW_H = 32 + FORWARD_AVATAR;

interface Props {
  sections: readonly InitialSection<Contact>[];
  /** Draws a `ForwardRow`. */
  renderRow: (contact: Contact) => ReactElement;
  /** Of each section. The list draws this length, and so can go to a letter without measuring. */
  headerHeight: number;
  hasIndexBar?: boolean;
  /** Keeps the letters in the middle of what is visible of the list. */
  indexBarShift?: number | Animated.AnimatedInterpolation<number>;
  /** Below the last contact. */
  freeBottom?: number;
}

/** People to pick from, with the letters beside them. */
export function ContactsByLetter({
  sections,
  renderRow,
  headerHeight,
  hasIndexBar = true,
  indexBarShift = 0,
  freeBottom,
}: Props) {
  const counts = sections.map(({ data }) => data.length);
  const slotAt = layoutFromLengths(
    sectionSlotLengths({ counts, rowH: ROW_H, sepH: 0, headerH: () => headerHeight }),
  );
  const { list, letter, jumpTo, onScroll, onScrollBeginDrag } = useLetterJumps(sections, slotAt);

  return (
    <View style={styles.list}>
      <SectionList
        ref={list}
        sections={sections}
        keyExtractor={({ did }) => didHex(did)}
        CellRendererComponent={BoundedCell}
        renderItem={({ item }) => renderRow(item)}
        renderSectionHeader={({ section }) => (
          <View style={[styles.header, { height: headerHeight }]}>
            <AppText raw style={styles.letter}>
              {section.title}
            </AppText>
            <View style={styles.rule} />
          </View>
        )}
        getItemLayout={(_, index) => slotAt(index)}
        contentContainerStyle={{ paddingBottom: freeBottom }}
        initialNumToRender={16}
        keyboardShouldPersistTaps="always"
        onScroll={onScroll}
        onScrollBeginDrag={onScrollBeginDrag}
        scrollEventThrottle={16}
        showsVerticalScrollIndicator={false}
        stickySectionHeadersEnabled={false}
      />
      {hasIndexBar && (
        <Animated.View style={[styles.letters, { transform: [{ translateY: indexBarShift }] }]}>
          <AlphaIndexBar
            available={sections.map(({ title }) => title)}
            currentLetter={letter}
            onJump={jumpTo}
            style={styles.letterBar}
          />
        </Animated.View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  list: { flex: 1 },
  letters: { bottom: 0, pointerEvents: 'box-none', position: 'absolute', right: 0, top: 0 },
  letterBar: { bottom: 0, top: 0 },
  header: { gap: 6, justifyContent: 'flex-end', marginHorizontal: S.lg },
  letter: { color: C.textTertiary, fontSize: 13, fontWeight: '500', lineHeight: 18 },
  rule: { backgroundColor: C.divider, height: 1 },
});
