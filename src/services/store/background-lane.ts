import { coreTranslate } from '@/core/runtime';
import { CodedError, hasCode } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { ServiceError } from '@/services/http/service-error';

export const BACKGROUND_SLOTS_PER_HOST = 3;

/**
 * How long background reads from a host fail at once, without a request, after several have timed
 * out.
 */
const SILENT_MS = 30_000;

/**
 * How much a store's lists may cost together while none of them comes to its end. A page with a
 * single entry costs 1, one with three a third, and so on down to a tenth, so that real lists, which
 * may have tens of thousands of entries, are read at once, also from servers that send only a few on
 * each page.
 */
const MOST_COST = 600;
const LONG_PAGE = 10;
/** How quickly a store may go on after that. */
const COST_PER_MS = 0.5 / 1000;

interface Lane {
  running: number;
  waiting: (() => void)[];
  /** How many requests have timed out since the last successful one. */
  unanswered: number;
  silentUntil: number;
  /** How much each list has cost that hasn't come to its end. */
  costs: Map<string, number>;
  countedAt: number;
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

function laneOf(baseUrl: string): Lane {
  const host = /^https?:\/\/([^/]+)/i.exec(baseUrl)?.[1]?.toLowerCase() ?? baseUrl;
  const lane = lanes.get(host) ?? {
    ...{ running: 0, waiting: [], ...HEARD },
    ...{ costs: new Map(), countedAt: 0 },
  };
  lanes.set(host, lane);
  return lane;
}

/**
 * Runs long reads, a few at a time for each host, so that connections stay free for requests that
 * the user waits for. If a host hangs, further reads from it fail at once for a while. Otherwise
 * hundreds of chats on that host would hold up those on other hosts.
 */
export async function inBackgroundLane<T>(baseUrl: string, task: () => Promise<T>): Promise<T> {
  const lane = laneOf(baseUrl);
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

/**
 * Call this before the next page of a list is read. A store can say after each page that there is
 * another one, by mistake or on purpose, and the phone would ask it without a pause. So this fails
 * while the store's unfinished lists have cost too much, for those that had their share of it.
 */
export function checkListCost(baseUrl: string, list: string): void {
  const { costs } = recount(laneOf(baseUrl));
  const total = [...costs.values()].reduce((sum, cost) => sum + cost, 0);
  if (total < MOST_COST || (costs.get(list) ?? 0) < MOST_COST / costs.size) return;
  throw new CodedError('ERR_LIST_RESTS', 'The store has always had more entries');
}

/**
 * Call this after each page. When a list of several pages ends, all that the store's lists have cost
 * is forgotten: a phone that was away for long may have to read hundreds of long ones.
 */
export function noteListPage(
  baseUrl: string,
  list: string,
  { entries, isLast }: { entries: number; isLast: boolean },
): void {
  const { costs } = recount(laneOf(baseUrl));
  if (!isLast) {
    costs.set(list, (costs.get(list) ?? 0) + 1 / Math.min(Math.max(entries, 1), LONG_PAGE));
  } else if (costs.has(list)) costs.clear();
}

/** Lowers the costs by what the store may have caused since the last count. */
function recount(lane: Lane): Lane {
  const now = nowMonotonic();
  const paid = ((now - lane.countedAt) * COST_PER_MS) / lane.costs.size;
  lane.countedAt = now;
  for (const [list, cost] of lane.costs) {
    if (cost > paid) lane.costs.set(list, cost - paid);
    else lane.costs.delete(list);
  }
  return lane;
}
