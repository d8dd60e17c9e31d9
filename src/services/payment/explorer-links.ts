/** A website that shows the transactions of a blockchain. */
interface Explorer {
  name: string;
  address(address: string): string;
  transaction(hash: string): string;
}

const site = (name: string, root: string, query = '', tx = 'tx'): Explorer => ({
  name,
  address: (address) => `${root}/address/${address}${query}`,
  transaction: (hash) => `${root}/${tx}/${hash}${query}`,
});

/** The keys are the names that the payment server uses for the blockchains. */
const EXPLORERS = new Map([
  ['eth', site('Etherscan', 'https://etherscan.io')],
  ['eth-sepolia', site('Etherscan', 'https://sepolia.etherscan.io')],
  ['bsc', site('BscScan', 'https://bscscan.com')],
  ['bsc-testnet', site('BscScan', 'https://testnet.bscscan.com')],
  ['polygon', site('PolygonScan', 'https://polygonscan.com')],
  ['polygon-amoy', site('PolygonScan', 'https://amoy.polygonscan.com')],
  ['xlayer-testnet', site('OKLink', 'https://www.oklink.com/xlayer-test')],
  ['tron-nile', site('Tronscan', 'https://nile.tronscan.org/#', '', 'transaction')],
  ['solana-devnet', site('Solana Explorer', 'https://explorer.solana.com', '?cluster=devnet')],
]);

export const explorerName = (chain: string): string | null => EXPLORERS.get(chain)?.name ?? null;

export const explorerAddressUrl = (chain: string, address?: string | null): string | null =>
  (address && EXPLORERS.get(chain)?.address(address)) || null;

export const explorerTxUrl = (chain: string, hash?: string | null): string | null =>
  (hash && EXPLORERS.get(chain)?.transaction(hash)) || null;
