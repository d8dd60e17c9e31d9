import type { ReactNode } from 'react';
import { SafeAreaInsetsContext, useSafeAreaInsets } from 'react-native-safe-area-context';
import { useCallBand } from './hooks/use-call-band';

/** While a call rings, pages keep clear of its band as they do of the phone's status bar. */
export function BelowCallBand({ children }: { children: ReactNode }) {
  const insets = useSafeAreaInsets();
  const top = Math.max(insets.top, useCallBand());
  return <SafeAreaInsetsContext value={{ ...insets, top }}>{children}</SafeAreaInsetsContext>;
}
