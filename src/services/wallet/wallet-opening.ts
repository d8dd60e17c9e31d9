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

/** Finds wallets on this phone and brings them forward. */
export function createWalletOpening(ports: WalletOpeningPorts) {
  const { openUrl, appState, translate } = ports;
  const canOpen = (url: string) => ports.canOpenUrl(url).catch(() => false);

  /** Opens the first that works. Phones may hide an app from the test, so the first is tried at last. */
  async function openOneOf(links: readonly { scheme: string; url: string }[]): Promise<void> {
    for (const { scheme, url } of links) {
      if (!(await canOpen(scheme))) continue;
      try {
        return await openUrl(url);
      } catch {
        // The next one may work.
      }
    }
    if (links[0]) await openUrl(links[0].url);
  }

  return {
    async isInstalled({ schemes, wcLinks = [] }: WalletApp): Promise<boolean> {
      // On Android an app may answer to whole links alone.
      for (const link of [...schemes, ...wcLinks.map(({ build }) => build(''))]) {
        if (await canOpen(link)) return true;
      }
      return false;
    },

    /** With a pairing address on the screen where it is approved. */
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
     * Fails after so long in front without an answer. Each return begins the time anew: the wallet was
     * in front meanwhile, and an iPhone hears its answer only then.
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

    /** Phones open another app only for the one in front. False when this one doesn't get there. */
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
