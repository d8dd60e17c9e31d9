import { addEventListener, configure } from '@react-native-community/netinfo';
import { Platform } from 'react-native';

export interface NetworkReport {
  /** Such as "wifi" or "cellular". */
  type: string;
  /** `null` if the system can't tell. */
  isConnected: boolean | null;
  isInternetReachable: boolean | null;
  /** The address and the subnet are "" if unknown, as always in the browser. */
  ipAddress: string;
  subnet: string;
}

// On iPhones, `netinfo` would otherwise test the connection by requests to a public server.
configure({ reachabilityShouldRun: () => false });

/** Calls the listener with the current state, and then on each change. Sends no requests. */
export const watchNetwork = (listener: (report: NetworkReport) => void): (() => void) =>
  addEventListener(({ type, isConnected, isInternetReachable, details }) =>
    listener({
      type,
      isConnected,
      // iPhones don't report whether the internet can be reached. The library would find out by a
      // request. That is turned off, and then it always says `false`.
      isInternetReachable: Platform.OS === 'ios' ? null : isInternetReachable,
      ipAddress: textOf(details, 'ipAddress'),
      subnet: textOf(details, 'subnet'),
    }),
  );

function textOf(details: object | null, name: string): string {
  const value = (details as Record<string, unknown> | null)?.[name];
  return typeof value === 'string' ? value : '';
}
