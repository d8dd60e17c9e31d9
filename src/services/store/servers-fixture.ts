import { vi } from 'vitest';
import { configureMessageDeps } from '@/core/message-deps';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { clearSwarmLookupCache } from './swarm-lookup';

interface Asked {
  host: string;
  path: string;
  body: Record<string, unknown>;
}

export const refuse = (status: number, code?: string): Response =>
  Response.json({ error: { code, message: 'no', trace_id: 't1' } }, { status });

/**
 * Answers requests instead of the stores, for a signed-in device. The relays name `store.example`
 * as the store for everybody.
 */
export function playStores(answer: (asked: Asked) => object) {
  const session = aDeviceSession();
  const kv = new Map<string, unknown>();
  const asked: Asked[] = [];
  const lookUps: Asked[] = [];

  clearSwarmLookupCache();
  configureMessageDeps({
    kv: {
      get: async (key) => kv.get(key) ?? null,
      set: async (key, value) => void kv.set(key, value),
      remove: async (key) => void kv.delete(key),
      keysWithPrefix: async (prefix) => [...kv.keys()].filter((key) => key.startsWith(prefix)),
      removeMany: async (keys) => {
        for (const key of keys) kv.delete(key);
      },
    },
    deviceSession: {
      loadDeviceSession: async () => session,
      subscribeDeviceSessionSaved: () => () => {},
    },
  });
  vi.stubGlobal('fetch', async (url: string, { body }: { body: string }) => {
    const { host, pathname: path } = new URL(url);
    const request = { host, path, body: JSON.parse(body) };
    if (path.endsWith('/v1/swarm-lookup')) {
      lookUps.push(request);
      return Response.json({ endpoints: [{ host: 'store.example', http_port: 443 }] });
    }
    asked.push(request);
    const reply = answer(request);
    return reply instanceof Response ? reply : Response.json(reply);
  });
  return { session, kv, asked, lookUps };
}
