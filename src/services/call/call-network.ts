import { watchNetwork } from '@/platform/network';

/** Tells after each report which network the phone is in: the same text means the same one. */
export const observeCallNetwork = (
  listener: (network: string, isConnected: boolean) => void,
): (() => void) =>
  watchNetwork(({ type, isConnected, ipAddress, subnet }) =>
    listener([type, isConnected, ipAddress, subnet].join('|'), isConnected === true),
  );
