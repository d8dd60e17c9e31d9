import { WALLETS } from './wallets';

/** A wallet's logo. Nothing is drawn for a wallet that the app doesn't offer. */
export function WalletIcon({ id, size }: { id: string | undefined; size: number }) {
  const Icon = WALLETS.find((wallet) => wallet.id === id)?.icon;
  return Icon ? <Icon size={size} /> : null;
}
