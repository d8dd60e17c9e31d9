import '@/boot/layout-start';
import { useFonts } from 'expo-font';
import { ThemeProvider, usePathname } from 'expo-router';
import * as SplashScreen from 'expo-splash-screen';
import { useEffect, useState } from 'react';
import { StatusBar } from 'react-native';
import { LockGate } from '@/components/app-lock/lock-gate';
import { BelowCallBand } from '@/components/call/below-call-band';
import { CallOverlay } from '@/components/call/call-overlay';
import { CallPermissionOverlay } from '@/components/call/call-permission-overlay';
import { CallScreenAwake } from '@/components/call/call-screen-awake';
import { CallTerminationNotice } from '@/components/call/call-termination-notice';
import { FilePreviewProvider } from '@/components/file-preview/file-preview-provider';
import { GroupJoinPreviewHost } from '@/components/groups/group-join-preview-host';
import { AppBackground } from '@/components/ui/app-background';
import { CoveredPages } from '@/components/ui/page-modal';
import { UpdateDialogHost } from '@/components/update/update-dialog-host';
import { WalletKitRootHost } from '@/components/wallet/wallet-kit-boundary';
import { serverTimeNow } from '@/core/server-clock';
import { markColdStart, markHydrateOffset } from '@/diagnostics/cold-start';
import { useDeviceRemovalWatch } from '@/hooks/use-device-removal-watch';
import { currentPref, I18nProvider, initLocale } from '@/i18n/i18n';
import { logFailure, messageOf } from '@/lib/errors';
import { navigationTheme, RootStack } from '@/navigation/root-stack';
import { useSignInGuard } from '@/navigation/use-sign-in-guard';
import { appState } from '@/platform/app-state';
import { firstPageShown, noteFirstPage } from '@/platform/first-page';
import { KeyboardProvider } from '@/platform/input/keyboard-area';
import { watchSwipeAway } from '@/platform/swipe-away';
import {
  appLockReady,
  hydrateAppLock,
  noteAppForeground,
  useAppLockReady,
} from '@/services/app-lock/app-lock';
import { callForeground } from '@/services/call/ringing/call-foreground';
import { endCallsWithApp } from '@/services/call/task-removal';
import { useDeviceSessionEpoch } from '@/services/e2ee/device-session';
import { useMobileRuntime } from '@/services/runtime/use-mobile-runtime';
import {
  authSnapshot,
  finishCleanups,
  hydrateAuth,
  refreshWalletCreationChain,
  useAuth,
  useChatsLoaded,
} from '@/state/chats';
import { hydrateInviteCardUsed } from '@/state/invite-cards';
import { APP_FONTS } from '@/theme/app-fonts';

export { CrashPage as ErrorBoundary } from '@/components/ui/crash-page';

// If the splash screen can't be kept open, an empty page shows for a moment, which does no harm.
SplashScreen.preventAutoHideAsync().catch(() => {});
markHydrateOffset('layoutLoaded');

/** The parent of all screens. It draws nothing until it is known who is signed in. */
export default function RootLayout() {
  const path = usePathname();
  const isInCall = path.startsWith('/call/');
  markHydrateOffset('renderStart');
  const areFontsSettled = useAppFonts();
  const isLocaleSettled = useSettledLocale();
  const isHydrated = useHydratedAuth();
  const { loggedIn, did } = useAuth();
  const isListLoaded = useChatsLoaded();
  const deviceSession = useDeviceSessionEpoch();
  const isLockReady = useAppLockReady();
  const isReady = isHydrated && isLockReady && areFontsSettled && isLocaleSettled;

  useDeviceRemovalWatch();
  useSignInGuard(isReady);

  // Asks the server on which blockchain a wallet's identity was registered, because that may have
  // happened on another device. Asks again when this device gets new keys, because the server may
  // have refused the old ones.
  useEffect(() => {
    if (isHydrated && loggedIn && did) void refreshWalletCreationChain();
  }, [isHydrated, loggedIn, did, deviceSession]);

  useEffect(() => {
    if (did) hydrateInviteCardUsed(did).catch(logFailure('[invite-cards] 邀请卡状态载入失败:'));
  }, [did]);

  useEffect(() => {
    if (!isReady) return;
    SplashScreen.hideAsync().catch(() => {});
    markColdStart('hydrated');
  }, [isReady]);

  const hasContent = isReady && (isListLoaded || !loggedIn);
  useEffect(() => {
    if (!hasContent) return;
    noteFirstPage();
    // In the browser, this loads the code of the other screens after the first page is visible, so
    // that they open without delay.
    firstPageShown()
      .then(() => import('@/boot/late'))
      .catch(logFailure('[boot] late screens not loaded:'));
  }, [hasContent]);

  useMobileRuntime(isHydrated);
  useEffect(() => watchSwipeAway(endCallsWithApp, () => callForeground.getStatus().running), []);

  if (!isReady) return null;
  return (
    <I18nProvider>
      <KeyboardProvider>
        <ThemeProvider value={navigationTheme}>
          <StatusBar barStyle="dark-content" />
          <CallScreenAwake />
          <RootStack
            around={(pages) => (
              <LockGate>
                <FilePreviewProvider scopeKey={path} isCovered={isInCall}>
                  <AppBackground>
                    <CoveredPages value={isInCall}>
                      <BelowCallBand>{pages}</BelowCallBand>
                      <GroupJoinPreviewHost />
                    </CoveredPages>
                    <CallOverlay />
                    <CallTerminationNotice />
                    <CallPermissionOverlay />
                  </AppBackground>
                  <UpdateDialogHost />
                </FilePreviewProvider>
              </LockGate>
            )}
          />
          <WalletKitRootHost />
        </ThemeProvider>
      </KeyboardProvider>
    </I18nProvider>
  );
}

/**
 * Whether the fonts have been loaded. If loading fails this is true as well, and texts use the
 * system's font.
 */
function useAppFonts(): boolean {
  const [areLoaded, error] = useFonts(APP_FONTS);
  const areSettled = areLoaded || error !== null;

  useEffect(() => {
    if (error) console.warn('[fonts] 字体加载失败,退回系统字体:', messageOf(error));
  }, [error]);

  useEffect(() => markHydrateOffset('firstRender'), []);

  useEffect(() => {
    if (areSettled) markHydrateOffset('fontsReady');
  }, [areSettled]);

  return areSettled;
}

/** Whether the texts in the user's language have been loaded. */
function useSettledLocale(): boolean {
  const [isSettled, setSettled] = useState(false);

  useEffect(() => {
    void initLocale().then(() => setSettled(true));
    // If the app follows the phone's language, that may have changed while the app was away.
    return appState.subscribe((state) => {
      if (state === 'active' && currentPref() === 'system') void initLocale();
    });
  }, []);

  return isSettled;
}

/** Whether it is known who is signed in. */
function useHydratedAuth(): boolean {
  const [isHydrated, setHydrated] = useState(false);

  useEffect(() => {
    void hydrateAuth().finally(() => {
      setHydrated(true);
      const { loggedIn } = authSnapshot();
      // The browser's Back button can mount this component again while the app is running. Then the
      // app is only locked if the user was away for long enough.
      if (appLockReady()) noteAppForeground(serverTimeNow(), loggedIn);
      // Nothing is drawn until the lock's state is loaded, so that nobody sees what the lock
      // protects.
      else void hydrateAppLock(loggedIn);
      void finishCleanups();
    });
  }, []);

  return isHydrated;
}
