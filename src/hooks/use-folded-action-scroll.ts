import { type RefObject, useRef } from 'react';
import type { View } from 'react-native';
import type { MessageRowId } from '@/services/chat/chat-records';

/**
 * The smallest distance between the button for unfolding a message and the edges of the visible
 * area.
 */
const MARGIN = 12;

interface ScrollingList {
  scrollToOffset(target: { offset: number; animated: boolean }): void;
}

interface FoldedAction {
  /** Where the button that unfolds a long message is. All positions are measured in the window. */
  actionY: number;
  actionHeight: number;
  viewportY: number;
  viewportHeight: number;
  /** How much of the viewport's lower end is covered, for example by the composer. */
  coveredBottom: number;
  currentOffset: number;
}

/**
 * The scroll offset at which the button that unfolds a long message is visible. `null` if it is
 * visible already, or if there is no room for it. The list begins at its lower end, so a larger
 * offset moves its rows down.
 */
export function foldedActionOffset({
  actionY,
  actionHeight,
  viewportY,
  viewportHeight,
  coveredBottom,
  currentOffset,
}: FoldedAction): number | null {
  const top = viewportY + MARGIN;
  const bottom = viewportY + viewportHeight - coveredBottom - MARGIN;
  if (bottom - top < actionHeight) return null;

  const target = Math.max(top, Math.min(actionY, bottom - actionHeight));
  const offset = Math.max(0, currentOffset + target - actionY);
  return Math.abs(offset - currentOffset) < 1 ? null : offset;
}

/** After a long message was folded, scrolls so that the button for unfolding it stays visible. */
export function useFoldedActionScroll(
  list: RefObject<ScrollingList | null>,
  coveredBottom: number,
) {
  const viewportRef = useRef<View>(null);
  const offsetRef = useRef(0);
  /** The message that was just folded, until the place of its button for unfolding is known. */
  const awaited = useRef<MessageRowId>(undefined);

  return {
    viewportRef,
    offsetRef,

    onScroll(offset: number): void {
      offsetRef.current = Math.max(0, offset);
    },

    markExpandedChange(id: MessageRowId, expanded: boolean): void {
      awaited.current = expanded ? undefined : id;
    },

    onFoldedActionLayout(id: MessageRowId, actionY: number, actionHeight: number): void {
      if (id !== awaited.current) return;
      viewportRef.current?.measureInWindow((_x, viewportY, _width, viewportHeight) => {
        if (id !== awaited.current) return;
        awaited.current = undefined;
        const currentOffset = offsetRef.current;
        const offset = foldedActionOffset({
          ...{ actionY, actionHeight, viewportY, viewportHeight, coveredBottom, currentOffset },
        });
        if (offset === null) return;
        offsetRef.current = offset;
        list.current?.scrollToOffset({ offset, animated: true });
      });
    },
  };
}
