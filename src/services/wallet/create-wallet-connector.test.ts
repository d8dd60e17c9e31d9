import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WalletProvider, WalletSession } from '@/platform/wallet/wallet-kit-provider';
import { createWalletConnector, sessionEvmChains } from './create-wallet-connector';
import { fakePhone, fakeProvider, sessionWith } from './wallet-fixture';
import { METAMASK, OKX } from './wallet-spec';

const never = () => new Promise<never>(() => {});

function setUp(provider: WalletProvider, { installed = ['metamask://', 'okex://'] } = {}) {
  const phone = fakePhone(installed);
  const createProvider = vi.fn(async () => provider);
  const connector = createWalletConnector({
    createProvider,
    opening: phone.opening,
    openUrl: phone.openUrl,
    translate: (text, { displayName = '' } = {}) => text.replace('{displayName}', `${displayName}`),
    payableChains: ['eip155:1', 'eip155:56'],
  });
  return { ...phone, connector, createProvider };
}

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
});

test('pairs with the wallet on this phone and signs over the first chain that it approved', async () => {
  const provider = fakeProvider(null, async () =>
    sessionWith('OKX Wallet', ['eip155:56', 'eip155:1']),
  );
  const { connector, openUrl } = setUp(provider);
  expect(await connector.isInstalled(OKX)).toBe(true);
  const { address, evmChains } = await connector.connect(OKX, { fresh: true });
  expect(evmChains).toEqual([56, 1]);
  expect(openUrl).toHaveBeenCalledWith('okex://main/wc?uri=wc%3A1%402%3Fa%3Db%26c');
  expect(provider.setDefaultChain).toHaveBeenCalledWith('eip155:56');
  expect(provider.uriListeners.size).toBe(0);

  expect(await connector.personalSign(OKX, provider, address, 'Hü')).toBe('0xsigned');
  const call = { method: 'personal_sign', params: ['0x48c3bc', address] };
  expect(provider.request).toHaveBeenLastCalledWith(call, 'eip155:56');
  expect(openUrl).toHaveBeenLastCalledWith('okex://');
  await connector.personalSignBytes(OKX, provider, address, Uint8Array.of(0, 255), 'eip155:1');
  expect(provider.request).toHaveBeenLastCalledWith(
    { method: 'personal_sign', params: ['0x00ff', address] },
    'eip155:1',
  );
});

test.each([
  ['goes on with a connection to the same wallet', 'MetaMask Wallet', false, 0],
  ['begins anew when asked to', 'MetaMask Wallet', true, 1],
  ['leaves another wallet', 'Trust Wallet', false, 1],
])('%s', async (_, peerName, fresh, connections) => {
  const provider = fakeProvider(sessionWith(peerName));
  await setUp(provider).connector.connect(METAMASK, { fresh });
  expect(provider.disconnect).toHaveBeenCalledTimes(connections);
  expect(provider.connect).toHaveBeenCalledTimes(connections);
});

test('a wallet that never lets go holds up nobody', async () => {
  const provider = fakeProvider(sessionWith('Trust Wallet'));
  provider.disconnect.mockImplementation(never);
  const connected = setUp(provider).connector.connect(METAMASK);
  await vi.advanceTimersByTimeAsync(8000);
  expect(await connected).toMatchObject({ evmChains: [1] });
});

test.each([
  ['no answer', never, { message: expect.stringContaining('MetaMask 连接超时') }],
  ['a refusal', () => Promise.reject({ code: 4001 }), { code: 4001 }],
])('begins with a new provider after %s', async (_, approve, failure) => {
  const { connector, createProvider } = setUp(fakeProvider(null, approve));
  const failed = expect(connector.connect(METAMASK)).rejects.toMatchObject(failure);
  await vi.advanceTimersByTimeAsync(60_000);
  await failed;
  expect(await connector.peekWalletSession()).toBeNull();
  expect(createProvider).toHaveBeenCalledTimes(2);
});

test('whoever takes their time in the wallet is connected on the return', async () => {
  const provider = fakeProvider(null, async () => {
    await new Promise((resolve) => setTimeout(resolve, 125_000));
    return sessionWith('MetaMask Wallet');
  });
  const { connector, enter } = setUp(provider);
  const connected = connector.connect(METAMASK);
  await vi.advanceTimersByTimeAsync(1000);
  enter('background');
  await vi.advanceTimersByTimeAsync(120_000);
  enter('active');
  await vi.advanceTimersByTimeAsync(4000);
  expect(await connected).toMatchObject({ evmChains: [1] });
});

test('an attempt that was left behind opens no wallet and ends no connection', async () => {
  const provider = fakeProvider(null);
  provider.connect.mockImplementationOnce(never);
  const { connector, openUrl } = setUp(provider, { installed: ['metamask://', 'okxwallet://'] });
  const leftBehind = expect(connector.connect(METAMASK)).rejects.toThrow('连接超时');
  await vi.advanceTimersByTimeAsync(30_000);
  await connector.connect(OKX, { fresh: true });
  expect(openUrl.mock.calls).toEqual([[expect.stringMatching(/^okxwallet:/)]]);

  await vi.advanceTimersByTimeAsync(30_000);
  await leftBehind;
  expect(await connector.peekWalletSession()).not.toBeNull();
});

test('a wallet without an account is of no use', async () => {
  const empty: WalletSession = { accounts: [], peerName: 'MetaMask' };
  const { connector } = setUp(fakeProvider(null, async () => empty));
  await expect(connector.connect(METAMASK)).rejects.toThrow('MetaMask 未返回账户');
});

test('opens the wallet once the app is in front; the time to sign counts from there', async () => {
  const provider = fakeProvider(sessionWith('MetaMask'));
  provider.request.mockImplementation(never);
  const { connector, enter, openUrl } = setUp(provider);
  enter('background');
  const settled = vi.fn();
  connector.personalSign(METAMASK, provider, '0x1', 'a').catch(settled);
  await vi.advanceTimersByTimeAsync(3000);
  expect(openUrl).not.toHaveBeenCalled();
  enter('active');
  await vi.advanceTimersByTimeAsync(59_000);
  expect(openUrl).toHaveBeenCalledWith('metamask://');
  expect(settled).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  expect(settled).toHaveBeenCalledWith(new Error('MetaMask 签名超时,请重试'));

  // While the app is in the background, it doesn't open the wallet, but the wallet still gets the
  // request. If the user refuses it in the wallet, `personalSign` rejects.
  enter('background');
  provider.request.mockRejectedValue({ code: 4001 });
  connector.personalSign(METAMASK, provider, '0x1', 'a').catch(settled);
  await vi.advanceTimersByTimeAsync(4000);
  expect(openUrl).toHaveBeenCalledOnce();
  expect(settled).toHaveBeenLastCalledWith({ code: 4001 });
});

test('a connection that the wallet has forgotten is made anew after one time-out', async () => {
  const forgotten = sessionWith('MetaMask Wallet');
  const provider = fakeProvider(forgotten);
  provider.request.mockImplementation(() =>
    provider.session === forgotten ? never() : Promise.resolve('0xsigned'),
  );
  const { connector } = setUp(provider);
  const sign = async () => {
    const { address } = await connector.connect(METAMASK);
    return connector.personalSign(METAMASK, provider, address, 'a');
  };
  const late = expect(sign()).rejects.toThrow('签名超时');
  await vi.advanceTimersByTimeAsync(60_000);
  await late;
  expect(await sign()).toBe('0xsigned');
  expect(await sign()).toBe('0xsigned');
  expect(provider.connect).toHaveBeenCalledOnce();
});

test('signs typed data on the main chain', async () => {
  const provider = fakeProvider(sessionWith('MetaMask', ['eip155:56']));
  const { connector } = setUp(provider);
  const data = { domain: { name: 'a' }, primaryType: 'Mail', message: {}, types: { Mail: [] } };
  await connector.signTypedData(METAMASK, provider, '0x1', data);
  const [call, chain] = provider.request.mock.calls[0] as unknown as [{ params: string[] }, string];
  expect(chain).toBe('eip155:1');
  expect(Object.keys(JSON.parse(call.params[1] ?? '').types)).toEqual(['EIP712Domain', 'Mail']);
});

test.each([
  [{ accounts: ['eip155:56:0x1', 'eip155:56:0x2'] }, [56]],
  [{ accounts: [], chains: ['eip155:0', 'eip155:x', 'eip155:137', 'eip155:1'] }, [137, 1]],
])('reads the chains of %j', (session, expected) => {
  expect(sessionEvmChains(fakeProvider({ peerName: '', ...session }))).toEqual(expected);
});
