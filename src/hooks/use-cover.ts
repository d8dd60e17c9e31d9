import { type RefObject, useLayoutEffect, useRef } from 'react';
import type { View } from 'react-native';
import { coverPage } from '@/platform/input/covered-page';

/** Returns the `ref` for a view that covers the page. It keeps the Tab key within the view. */
export function useCover(isCovering = true): RefObject<View | null> {
  const cover = useRef<View>(null);
  useLayoutEffect(() => {
    if (isCovering && cover.current) return coverPage(cover.current);
  }, [isCovering]);
  return cover;
}
