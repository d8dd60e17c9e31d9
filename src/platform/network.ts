import { addEventListener, configure } from '@react-native-community/netinfo';
import { Platform } from 'react-native';

export interface NetworkReport {
  /** Such as "wifi" or "cellular". */
  type: string;
  /** `null` where the system can't tell. */
  isConnected: boolean | null;
  isInternetReachable: boolean | null;
  /** Both "" when unknown, as always in the browser. */
  ipAddress: string;
  subnet: string;
}

// Otherwise the package asks a public server whether there is a way to it.
configure({ reachabilityShouldRun: () => false });

/** Reports the state now, then each change. Sends nothing itself. */
export const watchNetwork = (listener: (report: NetworkReport) => void): (() => void) =>
  addEventListener(({ type, isConnected, isInternetReachable, details }) =>
    listener({
      type,
      isConnected,
      // iPhones don't tell, and without its own check the package then says false for ever.
      isInternetReachable: Platform.OS === 'ios' ? null : isInternetReachable,
      ipAddress: textOf(details, 'ipAddress'),
      subnet: textOf(details, 'subnet'),
    }),
  );

function textOf(details: object | null, name: string): string {
  const value = (details as Record<string, unknown> | null)?.[name];
  return typeof value === 'string' ? value : '';
}
