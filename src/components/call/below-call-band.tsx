import type { ReactNode } from 'react';
import { SafeAreaInsetsContext, useSafeAreaInsets } from 'react-native-safe-area-context';
import { useCallBand } from './hooks/use-call-band';

/**
 * Keeps a page clear of the band at the top of the screen, which leads back to a call that isn't
 * connected yet, or to an invitation to a meeting.
 */
export function BelowCallBand({ children }: { children: ReactNode }) {
  const insets = useSafeAreaInsets();
  const top = Math.max(insets.top, useCallBand());
  return <SafeAreaInsetsContext value={{ ...insets, top }}>{children}</SafeAreaInsetsContext>;
}
