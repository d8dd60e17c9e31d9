import { type ReactElement, type Ref, useEffect, useImperativeHandle, useRef } from 'react';
import { FlatList, type ViewToken } from 'react-native';
import { useLasting } from '@/lib/use-lasting';

/** All offsets are distances from the lower end, where the list begins. */
export interface InvertedListHandle {
  scrollToOffset(target: { offset: number; animated: boolean }): void;
  /** Scrolls the row into the middle, even if it was never drawn. */
  scrollToIndex(index: number): void;
}

export interface InvertedListProps<Item extends { id: string }> {
  ref?: Ref<InvertedListHandle>;
  /** Read aloud by screen readers. */
  label: string;
  /** The first item is at the bottom. */
  items: readonly Item[];
  renderItem: (item: Item, index: number) => ReactElement;
  /** Empty space below the bottom row. */
  bottomSpace: number;
  /** Empty space above the topmost row. */
  topSpace: number;
  /** If `true`, new rows don't scroll the list, not even at its lower end. */
  isStill: boolean;
  onScroll: (offset: number) => void;
  /** Gets the items of which at least half is visible, whenever they change. */
  onViewableItems: (items: Item[]) => void;
  /**
   * Called when the upper end is near: after the user has scrolled there, or at once if the list is
   * short.
   */
  onEndReached: () => void;
}

/** How long to wait before scrolling again to a row that hadn't been measured. */
const MEASURE_MS = 120;

const VIEWABILITY = { itemVisiblePercentThreshold: 50 };

/**
 * A list that begins at its lower end, for conversations. When rows are added or removed, what the
 * user reads stays in its place. But if the list is scrolled to its lower end, new rows there come
 * into view.
 */
export function InvertedList<Item extends { id: string }>({
  ref,
  label,
  items,
  renderItem,
  bottomSpace,
  topSpace,
  isStill,
  onScroll,
  onViewableItems,
  onEndReached,
}: InvertedListProps<Item>): ReactElement {
  const list = useRef<FlatList<Item>>(null);
  const offset = useRef(0);
  // In browsers, React Native throws if this handler changes.
  const { onViewable } = useLasting({
    onViewable: ({ viewableItems }: { viewableItems: ViewToken<Item>[] }) =>
      onViewableItems(viewableItems.map(({ item }) => item)),
  });

  const scrollToIndex = (index: number) =>
    list.current?.scrollToIndex({ index, animated: true, viewPosition: 0.5 });

  useImperativeHandle(ref, () => ({
    scrollToOffset: (target) => list.current?.scrollToOffset(target),
    scrollToIndex,
  }));

  // A list at its lower end stays there when the empty space below its rows changes.
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      if (offset.current <= 1) list.current?.scrollToOffset({ offset: 0, animated: false });
    });
    return () => cancelAnimationFrame(frame);
  }, [bottomSpace]);

  return (
    <FlatList
      ref={list}
      aria-label={label}
      // The list is drawn upside down, so top and bottom are exchanged.
      contentContainerStyle={{ paddingBottom: topSpace, paddingTop: bottomSpace }}
      data={items}
      initialNumToRender={15}
      inverted
      keyboardDismissMode="interactive"
      keyboardShouldPersistTaps="handled"
      keyExtractor={({ id }) => id}
      maintainVisibleContentPosition={{
        minIndexForVisible: 0,
        autoscrollToTopThreshold: isStill ? undefined : 1,
      }}
      onEndReached={onEndReached}
      onEndReachedThreshold={0.4}
      onScroll={({ nativeEvent }) => {
        offset.current = nativeEvent.contentOffset.y;
        onScroll(offset.current);
      }}
      onScrollToIndexFailed={({ index, averageItemLength }) => {
        list.current?.scrollToOffset({ offset: averageItemLength * index, animated: false });
        setTimeout(() => scrollToIndex(index), MEASURE_MS);
      }}
      onViewableItemsChanged={onViewable}
      renderItem={({ item, index }) => renderItem(item, index)}
      scrollEventThrottle={16}
      viewabilityConfig={VIEWABILITY}
      windowSize={9}
    />
  );
}
