import { watchNetwork } from '@/platform/network';

/** Reports which network the phone is in. Two reports with the same text mean the same network. */
export const observeCallNetwork = (
  listener: (network: string, isConnected: boolean) => void,
): (() => void) =>
  watchNetwork(({ type, isConnected, ipAddress, subnet }) =>
    listener([type, isConnected, ipAddress, subnet].join('|'), isConnected === true),
  );
