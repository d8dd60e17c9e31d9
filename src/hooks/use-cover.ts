import { type RefObject, useLayoutEffect, useRef } from 'react';
import type { View } from 'react-native';
import { coverPage } from '@/platform/input/covered-page';

/** The `ref` of a view that covers the page, so that the keyboard stays in front of it. */
export function useCover(isCovering = true): RefObject<View | null> {
  const cover = useRef<View>(null);
  useLayoutEffect(() => {
    if (isCovering && cover.current) return coverPage(cover.current);
  }, [isCovering]);
  return cover;
}
