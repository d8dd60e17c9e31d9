export const BACKGROUND_SLOTS_PER_HOST = 3;

interface Lane {
  running: number;
  waiting: (() => void)[];
}

const lanes = new Map<string, Lane>();

/** Long reads, a few at a time for each host, leave connections to those for which somebody waits. */
export async function inBackgroundLane<T>(baseUrl: string, task: () => Promise<T>): Promise<T> {
  const host = /^https?:\/\/([^/]+)/i.exec(baseUrl)?.[1]?.toLowerCase() ?? baseUrl;
  const lane = lanes.get(host) ?? { running: 0, waiting: [] };
  lanes.set(host, lane);

  if (lane.running < BACKGROUND_SLOTS_PER_HOST) lane.running += 1;
  else await new Promise<void>((begin) => lane.waiting.push(begin));
  try {
    return await task();
  } finally {
    const next = lane.waiting.shift();
    if (next) next();
    else lane.running -= 1;
  }
}
