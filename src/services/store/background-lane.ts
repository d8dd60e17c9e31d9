import { coreTranslate } from '@/core/runtime';
import { hasCode } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { ServiceError } from '@/services/http/service-error';

export const BACKGROUND_SLOTS_PER_HOST = 3;

/** How long nobody waits for a host that has just let somebody wait in vain. */
const SILENT_MS = 30_000;

interface Lane {
  running: number;
  waiting: (() => void)[];
  /** Requests in a row that timed out. */
  unanswered: number;
  silentUntil: number;
}

const lanes = new Map<string, Lane>();
const HEARD = { unanswered: 0, silentUntil: 0 };

/** For a new look at all hosts: the phone itself may have been out of reach. */
export function forgetSilentHosts(): void {
  for (const lane of lanes.values()) Object.assign(lane, HEARD);
}

/**
 * Long reads, a few at a time for each host, leave connections to those for which somebody waits. When
 * a host hangs, what is to be read from it fails at once for a while: hundreds of chats may be on it,
 * and those on other hosts would wait behind them.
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
  // Fewer may have gone to connections that died when the phone changed its network.
  if (lane.unanswered <= BACKGROUND_SLOTS_PER_HOST) return;
  lane.silentUntil = nowMonotonic() + SILENT_MS;
}
