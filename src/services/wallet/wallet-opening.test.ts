import { expect, test, vi } from 'vitest';
import { appState } from '@/platform/app-state';
import * as linking from '@/platform/linking.ts';
import { createWalletOpening } from './wallet-opening';
import { METAMASK, OKX, TRUST } from './wallet-spec';

const apps = vi.hoisted(() => ['https:', 'metamask:', 'okxwallet://main/wc?']);
vi.mock('react-native', () => ({
  Linking: { canOpenURL: async (url: string) => apps.some((scheme) => url.startsWith(scheme)) },
}));

test('a wallet is here if it takes a pairing, not because a browser opens its web address', async () => {
  const opening = createWalletOpening({ ...linking, appState, translate: (text) => text });
  expect(await Promise.all([METAMASK, OKX, TRUST].map(opening.isInstalled))).toEqual([
    true,
    true,
    false,
  ]);
});
