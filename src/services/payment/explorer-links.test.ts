import { expect, test } from 'vitest';
import { explorerAddressUrl, explorerName, explorerTxUrl } from './explorer-links';

test.each([
  ['eth', '/address/0xA', '/tx/0xb'],
  ['xlayer-testnet', '/xlayer-test/address/0xA', '/xlayer-test/tx/0xb'],
  ['tron-nile', '/#/address/0xA', '/#/transaction/0xb'],
  ['solana-devnet', '/address/0xA?cluster=devnet', '/tx/0xb?cluster=devnet'],
])('leads to the pages of %s', (chain, address, transaction) => {
  const pathOf = (url: string | null) => url?.replace(/^https:\/\/[^/]+/, '');
  expect(pathOf(explorerAddressUrl(chain, '0xA'))).toBe(address);
  expect(pathOf(explorerTxUrl(chain, '0xb'))).toBe(transaction);
});

test('has no page for nothing, nor for a strange chain', () => {
  expect([explorerAddressUrl('eth', ''), explorerTxUrl('ETH', '0xb')]).toEqual([null, null]);
  expect([explorerName('bsc'), explorerName('BSC')]).toEqual(['BscScan', null]);
});
