import { WALLETS } from './wallets';

/** Nothing for a wallet that the screens don't offer. */
export function WalletIcon({ id, size }: { id: string | undefined; size: number }) {
  const Icon = WALLETS.find((wallet) => wallet.id === id)?.icon;
  return Icon ? <Icon size={size} /> : null;
}
