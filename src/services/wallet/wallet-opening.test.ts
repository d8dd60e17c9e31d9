import { expect, test, vi } from 'vitest';
import { appState } from '@/platform/app-state';
import * as linking from '@/platform/linking.ts';
import { createWalletOpening } from './wallet-opening';
import { METAMASK, TRUST } from './wallet-spec';

const apps = vi.hoisted(() => ['https:', 'metamask:']);
vi.mock('react-native', () => ({
  Linking: { canOpenURL: async (url: string) => apps.some((scheme) => url.startsWith(scheme)) },
}));

test("a wallet isn't here because the phone's browser opens its web address", async () => {
  const opening = createWalletOpening({ ...linking, appState, translate: (text) => text });
  expect(await Promise.all([METAMASK, TRUST].map(opening.isInstalled))).toEqual([true, false]);
});
