import type { Translator } from '@/i18n/i18n';
import type { appState as AppStatePort } from '@/platform/app-state';
import type { WalletApp } from './wallet-spec';

const ACTIVE_WITHIN_MS = 4000;

interface WalletOpeningPorts {
  canOpenUrl(url: string): Promise<boolean>;
  openUrl(url: string): Promise<void>;
  appState: typeof AppStatePort;
  translate: Translator;
}

/** Finds out which crypto wallet apps are installed on this phone, and opens them. */
export function createWalletOpening(ports: WalletOpeningPorts) {
  const { openUrl, appState, translate } = ports;
  const canOpen = (url: string) => ports.canOpenUrl(url).catch(() => false);

  /**
   * Opens the first link that works. If none seems to work, the first one is tried anyway, because
   * phones may hide installed apps.
   */
  async function openOneOf(links: readonly { scheme: string; url: string }[]): Promise<void> {
    for (const { scheme, url } of links) {
      if (!(await canOpen(scheme))) continue;
      try {
        return await openUrl(url);
      } catch {
        // If this link to the wallet app can't be opened, the next one may work.
      }
    }
    if (links[0]) await openUrl(links[0].url);
  }

  return {
    async isInstalled({ schemes, wcLinks = [] }: WalletApp): Promise<boolean> {
      // Also asks whether the phone can open a complete link, because some Android apps don't
      // accept one that consists only of their scheme.
      for (const link of [...schemes, ...wcLinks.map(({ build }) => build(''))]) {
        if (await canOpen(link)) return true;
      }
      return false;
    },

    /**
     * Opens a wallet app. With `pairingUri`, it shows the screen on which the user approves the
     * connection.
     */
    async openWallet(spec: WalletApp, pairingUri?: string): Promise<void> {
      if (!pairingUri) return openOneOf(spec.schemes.map((url) => ({ scheme: url, url })));
      if (!spec.wcLinks?.length) {
        const { displayName } = spec;
        throw new Error(translate('{displayName} 无 wcLinks(非 WC 钱包)', { displayName }));
      }
      await openOneOf(
        spec.wcLinks.map(({ scheme, build }) => ({ scheme, url: build(pairingUri) })),
      );
    },

    /**
     * Waits for a wallet's answer. Fails if the app has been in front for `ms` without one. Each
     * return to the app restarts the time, because the user was in the wallet before, and iPhones
     * only receive the answer after the return.
     */
    async waitInFront<T>(answer: Promise<T>, ms: number, lateError: () => Error): Promise<T> {
      let timer: ReturnType<typeof setTimeout> | undefined;
      let unsubscribe = () => {};
      const late = new Promise<never>((_, reject) => {
        const count = () => {
          clearTimeout(timer);
          if (appState.current === 'active') timer = setTimeout(() => reject(lateError()), ms);
        };
        unsubscribe = appState.subscribe(count);
        count();
      });
      return Promise.race([answer, late]).finally(() => {
        unsubscribe();
        clearTimeout(timer);
      });
    },

    /**
     * Waits until this app is in front, because phones only let the app in front open another one.
     * False if that takes too long.
     */
    waitForActive: (): Promise<boolean> =>
      new Promise((resolve) => {
        if (appState.current === 'active') return resolve(true);
        const timer = setTimeout(() => end(false), ACTIVE_WITHIN_MS);
        const unsubscribe = appState.subscribe((state) => {
          if (state === 'active') end(true);
        });
        function end(isActive: boolean): void {
          clearTimeout(timer);
          unsubscribe();
          resolve(isActive);
        }
      }),
  };
}
