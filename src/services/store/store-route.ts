import '@/core/app-core';
import { coreConfig } from '@/core/runtime';
import { type Did, didHex } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import { isPassing } from '@/services/http/refusals';
import type { ServiceError } from '@/services/http/service-error';
import { bytesToHex } from './bytes';
import {
  pickRoutableEndpoint,
  type StoreEndpoint,
  type SwarmAddressType,
  swarmLookup,
} from './swarm-lookup';

const STALE_ROUTE_CODES = ['ERR_WRONG_SHARD', 'ERR_NETWORK', 'ERR_TIMEOUT'];

// The following functions return base addresses of stores. If the relays name no store, this is the
// first configured one. Three of the functions may fail instead, as their comments say.

export const resolveStoreForDid = (did: Did): Promise<string> => resolve('receiver', didHex(did));

/**
 * Returns the store that the relays name for an identity. If no relay answers and two stores are
 * configured, this fails: the wrong one might not know the identity, and nobody would find an
 * identity that is created there.
 */
export const resolveStoreForAccount = (did: Did): Promise<string> =>
  resolve('receiver', didHex(did), { mayGuess: false });

/** Returns the URL of the store that keeps the messages of a conversation or a group. */
export const resolveStoreForSession = (address: Uint8Array): Promise<string> =>
  resolve('session', bytesToHex(address));

/**
 * Returns the store that the relays name for a group. If no relay answers and two stores are
 * configured, this fails: the wrong one might not know the group, which would then count as
 * dissolved.
 */
export const resolveStoreForGroup = (address: Uint8Array): Promise<string> =>
  resolve('session', bytesToHex(address), { mayGuess: false });

/**
 * Returns the store that the relays name for a backup. If no relay answers and two stores are
 * configured, this fails: the wrong one would have no backup, as if the user had no identity.
 */
export const resolveStoreForBackupIndex = (indexHex: string): Promise<string> =>
  resolve('backup', indexHex, { mayGuess: false });

/**
 * Sends a request to the store that `resolveStore` returns. If that store can't be reached or
 * doesn't keep the requested data, looks up the store again and repeats the request once.
 */
export async function withRouteSelfHeal<T>(
  invalidate: () => Promise<void>,
  resolveStore: () => Promise<string>,
  call: (baseUrl: string) => Promise<T>,
): Promise<T> {
  const baseUrl = await resolveStore();
  try {
    return await call(baseUrl);
  } catch (error) {
    const code = STALE_ROUTE_CODES.find((each) => hasCode(error, each));
    if (!code) throw error;
    console.warn(`[swarm] store 端点疑失效,作废路由缓存重解重试: ${code}`);
  }
  await invalidate();
  return call(await resolveStore());
}

async function resolve(
  type: SwarmAddressType,
  address: string,
  { mayGuess = true } = {},
): Promise<string> {
  const { storeSwarm0Url, storeSwarm1Url } = coreConfig();
  try {
    const { endpoints } = await swarmLookup(type, address, { requireRoutableEndpoint: true });
    const endpoint = pickRoutableEndpoint(endpoints);
    return endpoint ? baseUrlOf(endpoint) : storeSwarm0Url;
  } catch (error) {
    // The relays haven't said which store has the data, so the first configured one is returned
    // below. If a second one is configured, the first may be wrong, which some callers don't allow.
    if (!mayGuess && storeSwarm1Url && isPassing(error)) throw error;
    const { code = '', message } = Object(error) as Partial<ServiceError>;
    const fallback = storeSwarm0Url || '**空 —— 公网无兜底,下游会报「地址未配置」**';
    console.warn(`[swarm] ${type} lookup 失败,回退 swarm0(${fallback}): ${code} ${message}`);
    return storeSwarm0Url;
  }
}

const baseUrlOf = ({ host, http_port }: StoreEndpoint): string =>
  http_port === 443 ? `https://${host}` : `http://${host}:${http_port}`;
