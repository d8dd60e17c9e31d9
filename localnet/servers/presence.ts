/** Tells when a person was last online, if their privacy settings allow it. */

import type { messages } from '../contract/messages.ts';
import type { Reply } from '../endpoint.ts';
import type { Handlers } from '../http.ts';
import type { State } from '../state.ts';
import { allows } from './privacy.ts';

type Paths = '/v1/presence/put' | '/v1/presence/get' | '/v1/presence/batch-get';
type Seen = Reply<(typeof messages)['/v1/presence/get']>;

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/**
 * What others see, by the time since the person's app last reported itself. An online app does so
 * twice a minute, so after a minute and a half it is offline.
 */
const STEPS = [
  [1.5 * MINUTE, 'COARSE_SEEN_ONLINE'],
  [HOUR, 'COARSE_SEEN_RECENT'],
  [DAY, 'COARSE_SEEN_YESTERDAY'],
  [7 * DAY, 'COARSE_SEEN_WEEKDAY'],
  [30 * DAY, 'COARSE_SEEN_N_DAYS_AGO'],
] as const;

export function presenceServer(
  state: State,
  now: () => number,
): Pick<Handlers<typeof messages>, Paths> {
  const seen = (subject: string, viewer: string): Seen => {
    const last = state.presence.get(subject);
    if (last === undefined || !allows(state, subject, 'whoCanSee', viewer)) {
      return { coarseSeen: 'COARSE_SEEN_UNSPECIFIED', visible: false };
    }
    const step = STEPS.find(([age]) => now() - last < age);
    return { coarseSeen: step?.[1] ?? 'COARSE_SEEN_EARLIER', visible: true };
  };

  return {
    '/v1/presence/put': ({ presence: { subjectDid, lastSeenTs } }) => {
      state.presence.set([subjectDid], Math.min(Number(lastSeenTs), now()));
      return { updatedAt: String(now()) };
    },
    '/v1/presence/get': ({ subjectDid, grant }) => seen(subjectDid, grant.did),
    '/v1/presence/batch-get': ({ subjectDids, grant }) => ({
      views: subjectDids.map((subjectDid) => ({ subjectDid, ...seen(subjectDid, grant.did) })),
    }),
  };
}
