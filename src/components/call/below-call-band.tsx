import type { ReactNode } from 'react';
import { SafeAreaInsetsContext, useSafeAreaInsets } from 'react-native-safe-area-context';
import { useCallBand } from './hooks/use-call-band';

/** Until people talk, pages keep clear of the call's band as they do of the phone's status bar. */
export function BelowCallBand({ children }: { children: ReactNode }) {
  const insets = useSafeAreaInsets();
  const top = Math.max(insets.top, useCallBand());
  return <SafeAreaInsetsContext value={{ ...insets, top }}>{children}</SafeAreaInsetsContext>;
}
