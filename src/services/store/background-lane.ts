import { coreTranslate } from '@/core/runtime';
import { hasCode } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { ServiceError } from '@/services/http/service-error';

export const BACKGROUND_SLOTS_PER_HOST = 3;

/**
 * How long background reads from a host fail at once, without a request, after several have timed
 * out.
 */
const SILENT_MS = 30_000;

interface Lane {
  running: number;
  waiting: (() => void)[];
  /** How many requests have timed out since the last successful one. */
  unanswered: number;
  silentUntil: number;
}

const lanes = new Map<string, Lane>();
const HEARD = { unanswered: 0, silentUntil: 0 };

/**
 * Allows requests again to hosts that have stopped answering, because perhaps only the phone was
 * offline.
 */
export function forgetSilentHosts(): void {
  for (const lane of lanes.values()) Object.assign(lane, HEARD);
}

/**
 * Runs long reads, a few at a time for each host, so that connections stay free for requests that
 * the user waits for. If a host hangs, further reads from it fail at once for a while. Otherwise
 * hundreds of chats on that host would hold up those on other hosts.
 */
export async function inBackgroundLane<T>(baseUrl: string, task: () => Promise<T>): Promise<T> {
  const host = /^https?:\/\/([^/]+)/i.exec(baseUrl)?.[1]?.toLowerCase() ?? baseUrl;
  const lane = lanes.get(host) ?? { running: 0, waiting: [], ...HEARD };
  lanes.set(host, lane);

  if (lane.running < BACKGROUND_SLOTS_PER_HOST) lane.running += 1;
  else await new Promise<void>((begin) => lane.waiting.push(begin));
  try {
    if (nowMonotonic() < lane.silentUntil) {
      throw new ServiceError('ERR_NETWORK', coreTranslate()('请求超时'));
    }
    const reply = await task();
    lane.unanswered = 0;
    return reply;
  } catch (error) {
    if (hasCode(error, 'ERR_TIMEOUT')) noteTimeout(lane);
    throw error;
  } finally {
    const next = lane.waiting.shift();
    if (next) next();
    else lane.running -= 1;
  }
}

function noteTimeout(lane: Lane): void {
  lane.unanswered += 1;
  // When the phone changes its network, all open connections break. That alone can cause this many
  // timeouts, so they don't mean yet that the server is down.
  if (lane.unanswered <= BACKGROUND_SLOTS_PER_HOST) return;
  lane.silentUntil = nowMonotonic() + SILENT_MS;
}
