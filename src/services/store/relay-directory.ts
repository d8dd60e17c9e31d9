import { type BuildSettings, RELAYS } from '@/core/build-config';

export type RelayEntry = BuildSettings['RELAYS'][number];

/** In the order in which to try them. */
export const getRelays = async (): Promise<readonly RelayEntry[]> => RELAYS;

export const getRelayRestUrls = async (): Promise<string[]> =>
  RELAYS.map(({ rest }) => restToUrl(rest));

export const restToUrl = (rest: string): string => rest.replace(/\/$/, '');

/** Nothing to do while the list is part of the build. One that is fetched would be fetched here. */
export function prewarmRelaySeed(): void {}
