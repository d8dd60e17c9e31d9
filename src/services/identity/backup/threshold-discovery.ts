import '@/core/app-core';
import { THRESHOLD_NODES } from '@/core/build-config';
import { coreConfig } from '@/core/runtime';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { limitedText } from '@/lib/limited-text';
import type { ThresholdNode } from './threshold-client';

/** DNS servers of two providers. The second one is asked if the first one fails. */
const RESOLVERS = ['https://dns.google/resolve', 'https://cloudflare-dns.com/dns-query'];
const TIMEOUT_MS = 4000;
const CACHE_MS = 300_000;
/** The type number of SRV records in DNS. */
const SRV = 33;

export interface SrvTarget {
  host: string;
  port: number;
  priority: number;
  weight: number;
}

let cached: { at: number; targets: SrvTarget[] } | null = null;

/** Forgets the answers of the DNS servers. Only for tests. */
export function __clearSrvCache(): void {
  cached = null;
}

/**
 * The nodes that store the shares of encryption keys. Each node's share depends on its place in the
 * list, so the same DNS records must always give the same list.
 */
export async function resolveThresholdNodes(
  configured: readonly ThresholdNode[] = THRESHOLD_NODES,
  name = coreConfig().thresholdSrvName,
): Promise<ThresholdNode[]> {
  if (!name) return [...configured];
  const targets = await resolveSrv(name);
  if (targets?.length) return targets.map(nodeAt);
  console.warn('[threshold] SRV 解析失败,回退静态节点:', configured.length);
  return [...configured];
}

const nodeAt = ({ host, port }: SrvTarget, place: number): ThresholdNode => ({
  baseUrl: `https://${host}${port === 443 ? '' : `:${port}`}`,
  shareIndex: place + 1,
});

/**
 * Looks up which servers stand behind a DNS name. Returns null if no resolver gave a usable answer.
 * Never rejects.
 */
export async function resolveSrv(name: string): Promise<SrvTarget[] | null> {
  const now = serverTimeNow();
  if (cached && now - cached.at < CACHE_MS) return cached.targets;
  for (const resolver of RESOLVERS) {
    const targets = await ask(resolver, name).catch(
      logFailure(`[threshold] ${resolver} 解析 SRV 失败:`),
    );
    if (targets) {
      cached = { at: now, targets };
      return targets;
    }
  }
  return null;
}

async function ask(resolver: string, name: string): Promise<SrvTarget[]> {
  const end = new AbortController();
  const timer = setTimeout(() => end.abort(), TIMEOUT_MS);
  try {
    const response = await fetch(`${resolver}?name=${encodeURIComponent(name)}&type=SRV`, {
      headers: { accept: 'application/dns-json' },
      signal: end.signal,
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return targetsIn(JSON.parse(await limitedText(response)));
  } finally {
    clearTimeout(timer);
  }
}

function targetsIn(reply: unknown): SrvTarget[] {
  const { Status, Answer } = Object(reply) as { Status?: unknown; Answer?: unknown };
  if (Status !== 0 || !Array.isArray(Answer)) throw new Error(`DNS status ${Status}`);
  const targets = Answer.flatMap(targetOf);
  if (targets.length === 0) throw new Error('no SRV record');
  return targets.sort(
    (a, b) => a.priority - b.priority || b.weight - a.weight || a.host.localeCompare(b.host),
  );
}

function targetOf(record: unknown): SrvTarget[] {
  const { type, data } = Object(record) as { type?: unknown; data?: unknown };
  if (type !== SRV || typeof data !== 'string') return [];
  const fields = data.trim().split(/\s+/);
  const [priority = Number.NaN, weight = Number.NaN, port = Number.NaN] = fields.map(Number);
  const host = fields[3]?.replace(/\.$/, '');
  const usable =
    fields.length === 4 &&
    host &&
    Number.isFinite(priority) &&
    Number.isFinite(weight) &&
    port > 0 &&
    port <= 65_535;
  return usable ? [{ host, port, priority, weight }] : [];
}
