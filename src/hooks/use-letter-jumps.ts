import { useRef, useState } from 'react';
import type { NativeScrollEvent, NativeSyntheticEvent, SectionList } from 'react-native';
import { type ContactSection, trackedSection } from '@/lib/contacts/contact-sections';
import type { SlotLayout } from '@/lib/section-layout';
import type { Contact } from '@/services/contacts/contact-types';

/**
 * Connects the index letters beside a list with its sections. A letter scrolls to its section, and
 * scrolling highlights the current letter.
 */
export function useLetterJumps(
  sections: readonly ContactSection[],
  slotAt: (index: number) => SlotLayout,
) {
  const list = useRef<SectionList<Contact, ContactSection>>(null);
  const pending = useRef<number | null>(null);
  const [tracked, setTracked] = useState<string | null>(null);

  return {
    list,
    letter: sections.some(({ title }) => title === tracked)
      ? (tracked ?? undefined)
      : sections[0]?.title,

    jumpTo(letter: string): void {
      const sectionIndex = sections.findIndex(({ title }) => title === letter);
      if (sectionIndex < 0) return;
      pending.current = sectionIndex;
      setTracked(letter);
      list.current?.scrollToLocation({ sectionIndex, itemIndex: 0, animated: false });
    },

    onScroll({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>): void {
      const { contentOffset, contentSize, layoutMeasurement } = nativeEvent;
      const section = trackedSection({
        y: Math.max(0, contentOffset.y),
        maxY: contentSize.height - layoutMeasurement.height,
        starts: startsOf(sections, slotAt),
        pending: pending.current,
      });
      setTracked(sections[section]?.title ?? null);
    },

    /** Once the user drags the list, the highlighted letter follows the visible section again. */
    onScrollBeginDrag(): void {
      pending.current = null;
    },
  };
}

/**
 * Returns the offset of each section. Besides its rows, a section has a slot for its header and one
 * for its footer.
 */
function startsOf(
  sections: readonly ContactSection[],
  slotAt: (index: number) => SlotLayout,
): number[] {
  let slot = 0;
  return sections.map(({ data }) => {
    const { offset } = slotAt(slot);
    slot += data.length + 2;
    return offset;
  });
}
