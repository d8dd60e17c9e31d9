import '@/core/app-core';
import { coreConfig } from '@/core/runtime';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { hedgedRace } from '@/services/store/hedged-race';
import { httpGetJson } from './json-client';

const ANSWER_MS = 5000;
/** A store with a wrong clock refuses every request, and must not cause questions each time. */
const ASK_AGAIN_MS = 10_000;

let lastQuestion = { at: Number.NEGATIVE_INFINITY, end: Promise.resolve() };

/** Something small to ask of each server that the build names. */
function questions(): [server: string, path: string][] {
  const { nameBaseUrl, proverBaseUrl, storeSwarm0Url, storeSwarm1Url, relayUrls } = coreConfig();
  return [
    [nameBaseUrl, '/v1/app-version?platform=web'],
    [proverBaseUrl, '/healthz'],
    ...relayUrls.map((url): [string, string] => [url, '/v1/relay-stat']),
    // Stores know no such question, but their refusal tells the time, too.
    [storeSwarm0Url, '/healthz'],
    [storeSwarm1Url, '/healthz'],
  ];
}

/** Resolves when the server answers, whatever it says. */
const ask = ([server, path]: [string, string]): Promise<unknown> =>
  httpGetJson(server, path, { timeoutMs: ANSWER_MS }).catch((error) => {
    if (error.status === undefined) throw error;
  });

/** Whether any of the servers that the build names can be reached. If not, there is no network. */
export const isNetworkThere = async (): Promise<boolean> =>
  hedgedRace(questions(), { ask, isGood: () => true, nobody: new Error('no servers') }).then(
    () => true,
    () => false,
  );

/**
 * Asks all servers that the build names for the time, and waits for their answers. Call this when a
 * server has refused a request because of its time: the clock is only corrected when two servers
 * agree, and until then every signed request would be refused.
 */
export function askForTime(): Promise<void> {
  const at = nowMonotonic();
  if (at - lastQuestion.at > ASK_AGAIN_MS) {
    lastQuestion = { at, end: Promise.allSettled(questions().map(ask)).then(() => {}) };
  }
  return lastQuestion.end;
}
