import { Text } from 'react-native';
import { expect, test, vi } from 'vitest';
import ScanLoginScreen from '@/app/scan';
import { configureBuild, NAME_BASE_URL, PROVER_BASE_URL } from '@/core/build-config';
import { observeServerDate } from '@/core/server-clock';
import { openRoute } from './open-route';

const SLOW_BY_MS = 180_000;

vi.mock('@/platform/views/qr-code', () => ({
  QrCode: ({ text }: { text: string }) => <Text testID="code">{text}</Text>,
}));
vi.mock('@/services/sfu/relay-selector', async (original) => ({
  ...(await original<object>()),
  async prewarmRelays() {
    await vi.waitFor(() => expect(document.body.textContent).toContain('expiry'));
    const now = Date.now();
    const date = new Date(now + SLOW_BY_MS).toUTCString();
    configureBuild({ PROVER_BASE_URL: 'http://localhost:9/prover' });
    for (const url of [NAME_BASE_URL, PROVER_BASE_URL]) observeServerDate(url, date, now, now);
  },
}));

test('a device whose clock is slow shows a code that others take', async () => {
  const screen = await openRoute(ScanLoginScreen, '/scan');
  const code = () => JSON.parse(screen.getByTestId('code').element().textContent ?? '');
  await expect.poll(() => code().expiry).toBeGreaterThan(Date.now() + SLOW_BY_MS);
});
