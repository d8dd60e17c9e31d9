import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { createSnapshot } from '@/lib/snapshot';
import { requireWalletKit, useWalletKitNeeded } from '@/services/wallet/wallet-kit-need';
import { C, T } from '@/theme/tokens';

type Hosts = typeof import('./wallet-kit-hosts');

const hosts = createSnapshot<Hosts | null>(null);
const loads = createSharedRuns<boolean>();

/**
 * Loads the wallet kit, which connects wallets, and tells whether it is there. After a failure, the
 * next call tries again.
 */
const loadHosts = (): Promise<boolean> =>
  loads.run('hosts', async () => {
    if (hosts.get()) return true;
    try {
      hosts.set(await import('./wallet-kit-hosts'));
      return true;
    } catch (error) {
      logFailure('[wallet-kit] 懒加载 AppKit 失败:')(error);
      return false;
    }
  });

const useHosts = () => useSyncExternalStore(hosts.subscribe, hosts.get);

/** Loads the wallet kit early, for screens from which the user may soon open a wallet. */
export function prefetchWalletKit(): void {
  void loadHosts();
}

interface Props {
  children: ReactNode;
  /** Shown while the wallet kit is loading. */
  fallback?: ReactNode;
}

/**
 * Loads the wallet kit for the screen inside it. Each screen that may need a wallet must be
 * enclosed.
 */
export function WalletKitBoundary({ children, fallback = null }: Props) {
  const loaded = useHosts();
  const [hasFailed, setHasFailed] = useState(false);
  const load = async () => setHasFailed(!(await loadHosts()));

  useEffect(() => {
    requireWalletKit();
    void load();
  }, []);

  if (loaded) return <loaded.AppKitScreenProvider>{children}</loaded.AppKitScreenProvider>;
  if (!hasFailed) return fallback;
  return (
    <Pressable role="button" onPress={load} style={styles.failure}>
      <AppText style={styles.retry}>加载失败 · 点按重试</AppText>
    </Pressable>
  );
}

const pageHosts = createSnapshot(0);

/** The wallet kit's windows. Rendered once, above all screens. */
export function WalletKitRootHost() {
  const isNeeded = useWalletKitNeeded();
  const loaded = useHosts();
  const isElsewhere = useSyncExternalStore(pageHosts.subscribe, pageHosts.get) > 0;
  return isNeeded && loaded && !isElsewhere ? <loaded.AppKitModalHost /> : null;
}

/**
 * Replaces `WalletKitRootHost` on a page that lies above the other screens. An iPhone only shows
 * the wallet kit's windows above such a page if the page itself contains them.
 */
export function WalletKitPageHost() {
  const loaded = useHosts();
  useEffect(() => {
    pageHosts.set(pageHosts.get() + 1);
    return () => pageHosts.set(pageHosts.get() - 1);
  }, []);
  return loaded && <loaded.AppKitModalHost />;
}

const styles = StyleSheet.create({
  failure: { alignItems: 'center', flex: 1, justifyContent: 'center' },
  retry: { ...T.body, color: C.textSecondary },
});
