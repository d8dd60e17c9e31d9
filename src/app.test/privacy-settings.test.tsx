import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import AboutScreen from '@/app/about';
import ExceptionListScreen from '@/app/exception-list';
import PrivacyScreen from '@/app/privacy';
import PrivacyItemScreen from '@/app/privacy-item';
import ReadReceiptScreen from '@/app/read-receipt';
import { createDeferred } from '@/lib/deferred';
import type { Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import {
  DEFAULT_PRIVACY_PREFS,
  getPrivacyPrefs,
  putPrivacyPrefs,
} from '@/services/account/privacy-requests';
import { addContact, blockPeer } from '@/state/contacts';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { signIn } from './sign-in';

vi.mock('@/services/account/privacy-requests', { spy: true });

const [ME, ANN, BEN, CEM] = ['a', 'b', 'c', 'd'].map((digit) => newDid(digit)) as [
  ...[Did, Did, Did, Did],
];
const Elsewhere = () => null;
const SCREENS = {
  './privacy.tsx': PrivacyScreen,
  './privacy-item.tsx': PrivacyItemScreen,
  './exception-list.tsx': ExceptionListScreen,
  './read-receipt.tsx': ReadReceiptScreen,
  './about.tsx': AboutScreen,
  './push-diagnostics.tsx': Elsewhere,
};

let prefs = { ...DEFAULT_PRIVACY_PREFS, callAllowlist: [CEM] };

beforeAll(async () => {
  vi.mocked(getPrivacyPrefs).mockImplementation(async () => ({ prefs, found: true }));
  vi.mocked(putPrivacyPrefs).mockImplementation(async (next) => {
    prefs = next;
    return next;
  });
  await signIn(ME);
  addContact(ANN, 'Ann');
  addContact(BEN, 'Ben');
  blockPeer(BEN);
});

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

async function open(address: string) {
  const screen = await openRoutes(SCREENS, address);
  return { screen, row: (name: RegExp) => screen.getByRole('button', { name }) };
}

test('no rule is shown before it is known', async () => {
  const loading = createDeferred<Awaited<ReturnType<typeof getPrivacyPrefs>>>();
  vi.mocked(getPrivacyPrefs).mockReturnValueOnce(loading.promise);
  const { screen, row } = await open('/privacy');
  await expect.element(row(/^谁可以给我发消息$/)).toBeVisible();
  await row(/^谁可以给我发消息$/).click();
  await expect.element(screen.getByRole('radio', { name: '任何人' })).not.toBeChecked();
  loading.resolve({ prefs, found: true });
  await expect.element(screen.getByRole('radio', { name: '任何人' })).toBeChecked();
});

test('only chosen people may call, and those who are no contacts stay on the list', async () => {
  const { screen, row } = await open('/privacy');
  await row(/谁可以给我音视频/).click();
  await screen.getByRole('radio', { name: '仅允许' }).click();
  await row(/选择允许的人.*1 人/).click();
  expect(screen.getByRole('checkbox', { name: 'Ben' }).query()).toBeNull();
  await screen.getByRole('checkbox', { name: 'Ann' }).click();
  await screen.getByRole('button', { name: '完成' }).click();
  await expect.element(row(/选择允许的人.*2 人/)).toBeVisible();
  await expect.poll(() => prefs).toMatchObject({ whoCanCall: 'allowlist', whoCanMsg: 'anyone' });
  expect(prefs.callAllowlist).toEqual([CEM, ANN]);
});

test('what could not be saved springs back, and says so', async () => {
  const { screen } = await open('/privacy');
  await screen.getByRole('button', { name: /谁可以给我发消息/ }).click();
  vi.mocked(putPrivacyPrefs).mockRejectedValueOnce(new CodedError('ERR_NETWORK'));
  await screen.getByRole('radio', { name: '仅联系人' }).click();
  await expect.element(screen.getByText('保存失败，请重试')).toBeVisible();
  await expect.element(screen.getByRole('radio', { name: '任何人' })).toBeChecked();
  await screen.unmount();

  const { screen: receipts } = await open('/read-receipt');
  vi.mocked(putPrivacyPrefs).mockRejectedValueOnce(new CodedError('ERR_NETWORK'));
  await receipts.getByRole('switch').click();
  await expect.element(receipts.getByText('保存失败，请重试')).toBeVisible();
  await expect.element(receipts.getByRole('switch')).not.toBeChecked();
});

test('who has left the page before a change failed is told all the same', async () => {
  const { screen, row } = await open('/privacy');
  const saving = createDeferred<Awaited<ReturnType<typeof putPrivacyPrefs>>>();
  vi.mocked(putPrivacyPrefs).mockReturnValueOnce(saving.promise);
  await row(/谁可以给我发消息/).click();
  await screen.getByRole('radio', { name: '仅联系人' }).click();
  history.back();
  await expect.element(row(/谁可以给我发消息.*仅联系人/)).toBeVisible();
  saving.reject(new CodedError('ERR_NETWORK'));
  await expect.element(row(/谁可以给我发消息.*任何人/)).toBeVisible();
  const alert = page.getByRole('alertdialog', { name: '谁可以给我发消息' });
  await alert.getByRole('button', { name: '好' }).click();
});

test('the version opens the diagnostics after five quick presses', async () => {
  const { screen } = await open('/about');
  const version = screen.getByText(/^版本/);
  await expect.element(version).toBeVisible();
  // The page itself clicks on the version, because the test runner's clicks may be too far apart to
  // count as quick presses.
  for (const count of [1, 2, 3, 4, 5]) {
    expect(location.pathname, `before press ${count}`).toBe('/about');
    (version.element() as HTMLElement).click();
  }
  await expect.poll(() => location.pathname).toBe('/push-diagnostics');
});
