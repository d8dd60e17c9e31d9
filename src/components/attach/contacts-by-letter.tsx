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
  /** Has to draw a `ForwardRow` without a `divider`, as the list relies on its height. */
  renderRow: (contact: Contact) => ReactElement;
  /**
   * The height of each section's header. With fixed heights the list can jump to a letter without
   * measuring.
   */
  headerHeight: number;
  hasIndexBar?: boolean;
  /** Moves the index letters, so that they stay in the middle of the visible part of the list. */
  indexBarShift?: number | Animated.AnimatedInterpolation<number>;
  bottomPadding?: number;
}

/** Contacts to pick from, with index letters at the side. */
export function ContactsByLetter({
  sections,
  renderRow,
  headerHeight,
  hasIndexBar = true,
  indexBarShift = 0,
  bottomPadding,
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
        contentContainerStyle={{ paddingBottom: bottomPadding }}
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
