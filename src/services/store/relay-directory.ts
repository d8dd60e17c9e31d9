import { type BuildSettings, RELAYS } from '@/core/build-config';

export type RelayEntry = BuildSettings['RELAYS'][number];

/**
 * The relays in the order of the build's settings. `getRelayRestUrlsRanked` returns the best first.
 */
export const getRelays = async (): Promise<readonly RelayEntry[]> => RELAYS;

export const getRelayRestUrls = async (): Promise<string[]> =>
  RELAYS.map(({ rest }) => restToUrl(rest));

export const restToUrl = (rest: string): string => rest.replace(/\/$/, '');

/**
 * Does nothing while the list of relays is part of the build. If it has to be fetched one day, that
 * happens here.
 */
export function prewarmRelaySeed(): void {}
