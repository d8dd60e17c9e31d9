import { expect, test } from 'vitest';
import {
  createWalletNetworks,
  signRouteChain,
  walletCreationChain,
} from './create-wallet-networks';

const on = (networkEnv: string) => createWalletNetworks({ networkEnv, translate: (text) => text });

test.each([
  ['mainnet', [137, 56], { supported: true, label: 'BNB Chain', payNet: 'BSC', chainId: 56 }],
  ['testnet', [1], { supported: false, label: 'Ethereum', payNet: null, chainId: 1 }],
  ['testnet', [1, 8453], { supported: false, label: 'Base', payNet: null, chainId: 8453 }],
  ['mainnet', [999], { supported: false, label: 'Chain 999', payNet: null, chainId: 999 }],
  ['mainnet', [], { supported: false, label: '未知网络', payNet: null, chainId: null }],
])('on %s, shows a wallet with the chains %j as %o', (networkEnv, chainIds, expected) => {
  expect(on(networkEnv).resolveNetwork(chainIds)).toEqual(expected);
});

test('lists where a wallet can pay, the best first', () => {
  const { listSessionNetworks, PAYABLE_EVM_CAIP2 } = on('mainnet');
  const networks = listSessionNetworks([137, 8453, 56], { evmAddress: '0x1' });
  expect(networks.map(({ payNet, address }) => [payNet, address])).toEqual([
    ['BSC', '0x1'],
    ['Polygon', '0x1'],
  ]);
  expect(listSessionNetworks([137], {})).toEqual([]);
  expect(on('testnet').listSessionNetworks([1], { evmAddress: '0x1' })).toEqual([]);
  expect(PAYABLE_EVM_CAIP2).toEqual(['eip155:1', 'eip155:56', 'eip155:137']);
});

test('translates names of chains, and refuses strange ones', () => {
  expect([on('mainnet').scanChainId('ETH'), on('testnet').scanChainId('ETH')]).toEqual([
    'eth',
    'eth-sepolia',
  ]);
  expect(on('mainnet').scanChainId('Solana')).toBe('');
  expect(['ETH', 'eth', null].map(walletCreationChain)).toEqual(['ETH', undefined, undefined]);
  expect([[56, 1], [0], [], undefined].map(signRouteChain)).toEqual([
    'eip155:56',
    'eip155:1',
    'eip155:1',
    'eip155:1',
  ]);
});
