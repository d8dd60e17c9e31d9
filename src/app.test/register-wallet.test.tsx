import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import RegisterFailScreen from '@/app/register-fail';
import RegisterWalletScreen from '@/app/register-wallet';
import { WalletIcon } from '@/components/account/wallet/wallet-icon';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { keyValue } from '@/platform/storage/key-value';
import { walletRefusal } from '@/platform/wallet/wallet-refusal';
import { recoverWalletSession, registerWalletWithProof } from '@/services/identity';
import { openRoutes } from './open-route';

vi.mock('@/services/identity', async (original) => ({
  ...(await original<object>()),
  recoverWalletSession: vi.fn(async () => null),
  registerWalletWithProof: vi.fn(),
}));

const HASH = `0x${'5'.repeat(64)}`;
const OPTION = { chain: 'eth-sepolia', address: `0x${'0'.repeat(38)}fe` };
const TOKEN = '0x1c7d4b196cb0c7b01d743fbc6116a902379c7238';

/**
 * Simulates the service that finds payments. It finds one the first time and none after that, so
 * the app has to remember it.
 */
async function answerOnce(url: string): Promise<Response> {
  const [, payer] = /transfers\/[^/]+\/([^?]+)/.exec(url) ?? [];
  if (!payer) return Response.json({ options: [{ ...OPTION, token: TOKEN }] });
  vi.stubGlobal('fetch', async () => Response.json({ transfers: [] }));
  const parties = { from: payer, to: OPTION.address, token: TOKEN, amount: '100000' };
  const block_time = Math.floor(Date.now() / 1000) - 5;
  const place = { tx_hash: HASH, log_index: 0, confirmations: 1, block_time };
  return Response.json({ transfers: [{ ...parties, ...place }] });
}

test('whoever has paid pays no second time when the identity could not be made', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.stubGlobal('fetch', answerOnce);
  vi.mocked(registerWalletWithProof).mockRejectedValue(walletRefusal());
  const routes = {
    './register-wallet.tsx': RegisterWalletScreen,
    './register-fail.tsx': RegisterFailScreen,
  };
  const open = () => openRoutes(routes, '/register-wallet?wallet=walletconnect');
  let screen = await open();
  const press = (name: string) => screen.getByRole('button', { name, exact: true }).click();
  const refuseToSign = async () => {
    await expect.element(screen.getByRole('heading', { name: '已支付完成' })).toBeVisible();
    await press('继续');
    await press('签名');
    await press('好');
  };

  await press('Connect');
  await press('继续');
  await press('我已付款');
  await refuseToSign();
  await press('重试');
  await press('Connect');
  await press('继续');
  await refuseToSign();
  const payment = expect.objectContaining({ txHash: HASH });
  expect(vi.mocked(registerWalletWithProof).mock.calls).toEqual([[payment], [payment]]);

  const early = new CodedError('ERR_PAYMENT_NOT_CONFIRMED', 'there is no such payment');
  vi.mocked(registerWalletWithProof).mockRejectedValueOnce(early);
  await press('重试');
  await press('Connect');
  await press('继续');
  await press('继续');
  await press('签名');
  await expect.element(screen.getByRole('heading', { name: '支付确认中' })).toBeVisible();
  await screen.unmount();
  screen = await open();
  await press('Connect');
  await press('继续');
  await expect.element(screen.getByRole('heading', { name: '已支付完成' })).toBeVisible();
});

test('a fee that has made another identity counts no second time', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const [used, fresh] = ['6', '7'].map((digit) => `0x${digit.repeat(64)}`);
  const listed = [used];
  vi.stubGlobal('fetch', async (url: string) => {
    const [, payer] = /transfers\/[^/]+\/([^?]+)/.exec(url) ?? [];
    if (!payer) return Response.json({ options: [{ ...OPTION, token: TOKEN }] });
    const parties = { from: payer, to: OPTION.address, token: TOKEN, amount: '100000' };
    const block_time = Math.floor(Date.now() / 1000) - 5;
    const place = { log_index: 0, confirmations: 1, block_time };
    return Response.json({
      transfers: listed.map((tx_hash) => ({ tx_hash, ...parties, ...place })),
    });
  });
  const replayed = new CodedError('ERR_PAYMENT_REPLAYED', 'it paid for another identity already');
  vi.mocked(registerWalletWithProof).mockReset().mockRejectedValue(replayed);
  await keyValue.removeItems(await keyValue.keys());
  const routes = { './register-wallet.tsx': RegisterWalletScreen };
  const screen = await openRoutes(routes, '/register-wallet?wallet=walletconnect');
  const press = (name: string) => screen.getByRole('button', { name, exact: true }).click();
  const pay = async () => {
    await press('我已付款');
    await press('继续');
    await press('签名');
    await expect.element(screen.getByRole('heading', { name: '支付确认中' })).toBeVisible();
  };
  await press('Connect');
  await press('继续');
  await pay();
  listed.push(fresh);
  await press('返回');
  await pay();
  const hashes = vi.mocked(registerWalletWithProof).mock.calls.map(([{ txHash }]) => txHash);
  expect(hashes).toEqual([used, fresh]);
});

test('a wallet that the app doesn’t know is not shown as another one', async () => {
  vi.stubGlobal('fetch', answerOnce);
  const found = { did: canonicalDid('b'.repeat(32)), session: Object({}) };
  vi.mocked(recoverWalletSession).mockResolvedValueOnce(found);
  const routes = { './register-wallet.tsx': RegisterWalletScreen };
  const screen = await openRoutes(routes, '/register-wallet?wallet=walletconnect');
  await screen.getByRole('button', { name: 'Connect' }).click();
  await screen.getByRole('button', { name: '继续' }).click();
  await expect.element(screen.getByText('该地址已有 DID 身份')).toBeVisible();
  const logoIn = (page: Element) => page.querySelector('svg[width="64"] path')?.getAttribute('d');
  const { container } = await render(<WalletIcon id="walletconnect" size={64} />);
  expect(logoIn(screen.container)).toBe(logoIn(container));
});

test('a backup of an identity that the store denies stays until the user gives it up', async () => {
  vi.stubGlobal('fetch', answerOnce);
  await keyValue.removeItems(await keyValue.keys());
  const routes = { './register-wallet.tsx': RegisterWalletScreen };
  const screen = await openRoutes(routes, '/register-wallet?wallet=walletconnect');
  const press = (name: string) => screen.getByRole('button', { name, exact: true }).click();
  const paying = screen.getByRole('button', { name: '我已付款' });
  vi.mocked(recoverWalletSession).mockResolvedValue('unregistered');
  await press('Connect');
  await press('继续');
  await expect.element(screen.getByText('服务器不认识原身份')).toBeVisible();
  // The page has another button of the same name, which shows only an icon.
  await screen.getByText('返回', { exact: true }).click();
  expect(paying.query()).toBeNull();
  await press('继续');
  await press('创建新身份');
  await expect.element(paying).toBeVisible();
});
