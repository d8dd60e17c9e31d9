import { bumpSync } from '@/core/message-core';
import { chatKv, type MessageDeps } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { createSharedRuns } from '@/lib/shared-runs';
import { ServiceError } from '@/services/http/service-error';
import { hedgedRace } from './hedged-race';
import { postProto } from './post-proto';
import { getRelayRestUrls } from './relay-directory';

const DEFAULT_TTL_MS = 60_000;
const MIN_TTL_MS = 30_000;
const MAX_TTL_MS = 300_000;

/**
 * How old the saved list of an identity's or chat's stores may be to be used while a new one is
 * fetched.
 */
const MAX_STALE_MS = 7 * 24 * 60 * 60_000;
const STALE_LIFETIME_MS = 30_000;
/**
 * How long to remember that the relays know no reachable store for an identity or chat. Otherwise
 * they would be asked again for every message.
 */
const USELESS_LIFETIME_MS = 30_000;

/**
 * "receiver": an identity. "session": the address of a conversation or group. "backup": the index
 * under which a backup is stored.
 */
export type SwarmAddressType = 'receiver' | 'session' | 'backup';

export interface StoreEndpoint {
  host: string;
  http_port: number;
}

/** A relay's answer to the question which stores serve an identity, a conversation or a backup. */
export interface SwarmRoute {
  endpoints?: StoreEndpoint[];
  ttl_seconds?: number;
  shard_id?: string;
}

interface StoredRoute {
  resp: SwarmRoute;
  at: number;
  ttlMs: number;
}

interface SwarmLookupPorts {
  kv(): MessageDeps['kv'];
  getRelayRestUrls(): Promise<string[]>;
  askRelay(relay: string, query: object, signal: AbortSignal): Promise<SwarmRoute>;
  serverTimeNow(): number;
  bumpSync(counter: string): void;
}

interface Query {
  type: SwarmAddressType;
  addr: string;
  isRoutable: boolean;
  key: string;
}

/**
 * Asks the relays which stores keep the data of an identity, chat or backup, and caches the
 * answers.
 */
export function createSwarmLookup(ports: SwarmLookupPorts) {
  const routes = new Map<string, { resp: SwarmRoute; expiresAt: number }>();
  const runs = createSharedRuns<SwarmRoute>();
  /**
   * Look-ups that renew cached answers in the background. Nobody waits for them, so they run one
   * after another and leave connections free for other look-ups.
   */
  const refreshes = createSharedRuns<SwarmRoute>();
  const refreshing = createQueue();

  /** The answer that an earlier look-up has stored, if it isn't too old. */
  async function storedRoute(query: Query, now: number): Promise<SwarmRoute | undefined> {
    const { type, key } = query;
    if (!isStored(type)) return undefined;
    const stored = await ports
      .kv()
      .get(diskKey(key))
      .catch(logFailure('[swarm] 读路由盘缓存失败:'));
    const { resp, at, ttlMs } = Object(stored) as Partial<StoredRoute>;
    if (!resp || typeof at !== 'number' || typeof ttlMs !== 'number') return undefined;

    // `at`, when the answer was saved, may lie in the future if the phone's clock was ahead.
    // Without `abs`, the saved answer would stay valid until then.
    const age = Math.abs(now - at);
    if (age >= MAX_STALE_MS) return undefined;
    if (age < ttlMs) {
      ports.bumpSync('swarmDiskHit');
      routes.set(key, { resp, expiresAt: at + ttlMs });
    } else {
      ports.bumpSync('swarmDiskSwr');
      routes.set(key, { resp, expiresAt: now + STALE_LIFETIME_MS });
      refreshes.run(key, () => refreshing(() => lookUp(query))).catch(() => {});
    }
    return resp;
  }

  function keep({ type, key }: Query, resp: SwarmRoute): void {
    const at = ports.serverTimeNow();
    const ttlMs = ttlOf(resp);
    routes.set(key, { resp, expiresAt: at + ttlMs });
    // Saves on this device which stores serve the identity or chat. If that fails, a later look-up
    // just asks the relays again.
    if (isStored(type)) {
      ports
        .kv()
        .set(diskKey(key), { resp, at, ttlMs } satisfies StoredRoute)
        .catch(() => {});
    }
  }

  const lookUp = (query: Query): Promise<SwarmRoute> =>
    runs.run(query.key, async () => {
      const { type, addr, isRoutable } = query;
      const isGood = ({ endpoints }: SwarmRoute) =>
        !isRoutable || pickRoutableEndpoint(endpoints) !== undefined;

      const route = await hedgedRace(await ports.getRelayRestUrls(), {
        isGood,
        nobody: new ServiceError('ERR_NETWORK', 'relay 全部不可达'),
        async ask(relay, signal) {
          const answer = await ports.askRelay(relay, { type, addr }, signal);
          if (!isGood(answer)) {
            const endpoints = JSON.stringify(answer.endpoints ?? []);
            console.log(`[swarm] relay ${relay} swarm-lookup 端点不可路由,换下一台: ${endpoints}`);
          }
          return answer;
        },
      });
      if (isGood(route)) keep(query, route);
      else if (!routes.has(query.key)) {
        const expiresAt = ports.serverTimeNow() + USELESS_LIFETIME_MS;
        routes.set(query.key, { resp: route, expiresAt });
      }
      return route;
    });

  return {
    async swarmLookup(
      type: SwarmAddressType,
      address: string,
      { requireRoutableEndpoint = false } = {},
    ): Promise<SwarmRoute> {
      const query = queryOf(type, address, requireRoutableEndpoint);
      const { key } = query;
      const now = ports.serverTimeNow();

      const known = routes.get(key);
      if (known && known.expiresAt > now) {
        ports.bumpSync('swarmHit');
        return known.resp;
      }
      routes.delete(key);

      const running = runs.get(key);
      if (running) {
        ports.bumpSync('swarmShared');
        return running;
      }

      const stored = await storedRoute(query, now);
      if (stored) return stored;
      ports.bumpSync('swarmMiss');
      return lookUp(query);
    },

    /**
     * Forgets which stores keep the data of an identity, chat or backup, because the cached answer
     * may be wrong. A running look-up isn't cancelled.
     */
    async invalidateSwarmCache(
      type: SwarmAddressType,
      address: string,
      requireRoutableEndpoint = true,
    ): Promise<void> {
      const { key } = queryOf(type, address, requireRoutableEndpoint);
      routes.delete(key);
      await ports
        .kv()
        .remove(diskKey(key))
        .catch(() => {});
    },

    /**
     * Forgets which stores have which data, also on the phone's disk, because this shows with whom
     * the phone had contact.
     */
    async forgetRoutes(): Promise<void> {
      routes.clear();
      await ports.kv().removeMany(await ports.kv().keysWithPrefix(diskKey('')));
    },

    /**
     * Forgets which stores have which data, but only in memory. What is saved on the phone stays.
     */
    clearSwarmLookupCache(): void {
      routes.clear();
      runs.forgetAll();
    },
  };
}

/**
 * Returns the first address of a store that phones can reach. An address such as "localhost" would
 * lead to the phone itself.
 */
export const pickRoutableEndpoint = (
  endpoints: readonly StoreEndpoint[] = [],
): StoreEndpoint | undefined =>
  endpoints.find((endpoint) => {
    const host = endpoint?.host?.trim().toLowerCase();
    return host && !isOwnMachine(host) && endpoint.http_port > 0;
  });

const isOwnMachine = (host: string): boolean =>
  host.startsWith('127.') || ['localhost', '0.0.0.0', '::', '[::]', '::1', '[::1]'].includes(host);

function queryOf(type: SwarmAddressType, address: string, isRoutable: boolean): Query {
  const addr = address.startsWith('0x') ? address : `0x${address}`;
  return { type, addr, isRoutable, key: `${type}|${addr}|${isRoutable ? 1 : 0}` };
}

/**
 * Which stores keep a backup isn't saved, because it would show which backups belong to this phone.
 */
const isStored = (type: SwarmAddressType): boolean => type !== 'backup';

const diskKey = (key: string): string => `swarm.route.v1.${key}`;

function ttlOf({ ttl_seconds: seconds }: SwarmRoute): number {
  const ttl = typeof seconds === 'number' && seconds > 0 ? seconds * 1000 : DEFAULT_TTL_MS;
  return Math.min(MAX_TTL_MS, Math.max(MIN_TTL_MS, ttl));
}

export const { swarmLookup, invalidateSwarmCache, forgetRoutes, clearSwarmLookupCache } =
  createSwarmLookup({
    kv: chatKv,
    getRelayRestUrls,
    askRelay: (relay, query, signal) =>
      postProto<SwarmRoute>(relay, '/v1/swarm-lookup', query, undefined, signal),
    serverTimeNow,
    bumpSync,
  });
