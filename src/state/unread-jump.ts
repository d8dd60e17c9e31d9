import { useEffect, useEffectEvent } from 'react';

const jumps = new Set<() => void>();

/** Asks the chat list, if it is open, to scroll to the next row with unread messages. */
export function requestUnreadJump(): void {
  for (const jump of jumps) jump();
}

export function useUnreadJump(jump: () => void): void {
  const latest = useEffectEvent(jump);
  useEffect(() => {
    const listener = () => latest();
    jumps.add(listener);
    return () => void jumps.delete(listener);
  }, []);
}

/** Searches from the row `cursor` on, then from the top. Undefined if nothing is unread. */
export function nextUnreadIndex(
  unreadCounts: readonly number[],
  cursor: number,
): { index: number; next: number } | undefined {
  const below = unreadCounts.findIndex((count, index) => index >= cursor && count > 0);
  const index = below >= 0 ? below : unreadCounts.findIndex((count) => count > 0);
  return index >= 0 ? { index, next: index + 1 } : undefined;
}
