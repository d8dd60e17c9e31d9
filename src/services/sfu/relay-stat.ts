import type { RelayEntry } from '@/services/store/relay-directory';

const LOAD_WEIGHT = 100;
const REGION_PENALTY = 80;

/** What a message relay reports about itself. Missing numbers are NaN. */
export interface RelayStat {
  peerId: string;
  /** When the message relay measured its load, in server time. */
  sampledAt: number;
  clients: number;
  maxClients: number;
  /** How busy the message relay's processor is, from 0 to 1. */
  cpu: number;
  accepting: boolean;
  region?: string;
  version?: string;
}

/** Reads a message relay's report about itself. Null if `peerId` or `sampledAt` is missing. */
export function parseStat(answer: unknown): RelayStat | null {
  const { peerId, sampledAt, clients, maxClients, cpu, accepting, region, version } =
    Object(answer);
  if (typeof peerId !== 'string' || !peerId || typeof sampledAt !== 'number') return null;
  return {
    peerId,
    sampledAt,
    clients: numberFrom(clients),
    maxClients: numberFrom(maxClients),
    cpu: numberFrom(cpu),
    accepting: accepting === true,
    region: typeof region === 'string' ? region : undefined,
    version: typeof version === 'string' ? version : undefined,
  };
}

/**
 * Rates a relay by its round trip in milliseconds, plus penalties for its load and for a region
 * other than `preferRegion`. Lower is better. Unknown load counts as full.
 */
export function scoreRelay(
  { rttMs, stat, record }: { rttMs: number; stat: RelayStat; record: Pick<RelayEntry, 'region'> },
  preferRegion?: string,
): number {
  const region = stat.region || record.region;
  const isFar = !!preferRegion && !!region && region !== preferRegion;
  const clientLoad = stat.maxClients > 0 ? stat.clients / stat.maxClients : 1;
  const load = shareFrom(stat.cpu) + shareFrom(clientLoad);
  return rttMs + LOAD_WEIGHT * load + (isFar ? REGION_PENALTY : 0);
}

const numberFrom = (value: unknown): number => (typeof value === 'number' ? value : Number.NaN);

const shareFrom = (value: number): number =>
  Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 1;
