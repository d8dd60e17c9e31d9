import { Text } from 'react-native';
import { expect, test, vi } from 'vitest';
import ScanLoginScreen from '@/app/scan';
import { configureBuild, NAME_BASE_URL, RELAYS } from '@/core/build-config';
import { observeServerDate } from '@/core/server-clock';
import { openRoute } from './open-route';

const SLOW_BY_MS = 180_000;

vi.mock('@/platform/views/qr-code', () => ({
  QrCode: ({ text }: { text: string }) => <Text testID="code">{text}</Text>,
}));
vi.mock('@/services/sfu/relay-selector', async (original) => ({
  ...(await original<object>()),
  prewarmRelays: () => hearTimeFrom(RELAYS[0]?.rest),
}));
vi.mock('@/services/update/fetch-app-version', () => ({
  fetchAppVersion: () => hearTimeFrom(NAME_BASE_URL),
}));

async function hearTimeFrom(server = ''): Promise<void> {
  await vi.waitFor(() => expect(document.body.textContent).toContain('expiry'));
  const now = Date.now();
  observeServerDate(server, new Date(now + SLOW_BY_MS).toUTCString(), now, now);
}

test('a device whose clock is slow shows a code that others take', async () => {
  // The clock only believes a time that servers under two names tell.
  configureBuild({ NAME_BASE_URL: 'http://localhost:9/names' });
  const screen = await openRoute(ScanLoginScreen, '/scan');
  const code = () => JSON.parse(screen.getByTestId('code').element().textContent ?? '');
  await expect.poll(() => code().expiry).toBeGreaterThan(Date.now() + SLOW_BY_MS);
});
