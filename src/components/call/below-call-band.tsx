import type { ReactNode } from 'react';
import { SafeAreaInsetsContext, useSafeAreaInsets } from 'react-native-safe-area-context';
import { useCallBand } from './hooks/use-call-band';

/**
 * Keeps a page clear of the band at the top of the screen, which shows a call that hasn't been
 * answered yet.
 */
export function BelowCallBand({ children }: { children: ReactNode }) {
  const insets = useSafeAreaInsets();
  const top = Math.max(insets.top, useCallBand());
  return <SafeAreaInsetsContext value={{ ...insets, top }}>{children}</SafeAreaInsetsContext>;
}
