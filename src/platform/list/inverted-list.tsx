import { type ReactElement, type Ref, useEffect, useImperativeHandle, useRef } from 'react';
import { FlatList, type ViewToken } from 'react-native';
import { useLasting } from '@/lib/use-lasting';

/** Distances count from the lower end, where the list begins. */
export interface InvertedListHandle {
  scrollToOffset(target: { offset: number; animated: boolean }): void;
  /** Brings the row into the middle, also one that was never drawn. */
  scrollToIndex(index: number): void;
}

export interface InvertedListProps<Item extends { id: string }> {
  ref?: Ref<InvertedListHandle>;
  /** For screen readers. */
  label: string;
  /** The first stands at the bottom. */
  items: readonly Item[];
  renderItem: (item: Item, index: number) => ReactElement;
  /** Room below the first row. */
  bottomSpace: number;
  /** Room above the last. */
  topSpace: number;
  /** New rows move nothing, also for who is at the end. */
  isStill: boolean;
  onScroll: (offset: number) => void;
  /** Those of which at least half is seen, whenever they change. */
  onViewableItems: (items: Item[]) => void;
  /** The upper end is near. */
  onEndReached: () => void;
}

/** A row that wasn't measured yet needs this long to appear. */
const MEASURE_MS = 120;

const VIEWABILITY = { itemVisiblePercentThreshold: 50 };

/**
 * A list that begins at its lower end, for conversations. What people read stays in its place when
 * rows come or go elsewhere; who is at the end stays there.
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
  // React Native refuses a handler that changes.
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

  // Whoever is at the end stays there when the room changes.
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
      // Upside down.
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
