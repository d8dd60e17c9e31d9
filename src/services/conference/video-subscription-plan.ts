import type { Did } from '@/lib/did';
import type { ConferenceMember } from './conference-store';
import { VIDEO_TILE_MAX } from './meeting-limits';

/**
 * How many small videos `planVideoSubscriptions` chooses besides the large one. The screen shows
 * all others too.
 */
export const STAGE_THUMB_MAX = 4;

export interface VideoSubscription {
  did: Did;
  quality: 'low' | 'medium' | 'high';
}

export interface ConferenceView {
  mode: 'list' | 'stage';
  /** The member whose video is large in the "stage" mode. */
  stageDid: Did | null;
}

interface PlanInput extends ConferenceView {
  members: readonly Pick<ConferenceMember, 'did' | 'isSelf' | 'videoOn' | 'speaking'>[];
  /** The members whose videos were chosen last time. */
  current: readonly Did[];
}

/**
 * Chooses a few videos and their quality: first those chosen last time, then those of speakers. The
 * other videos are received too, in a quality that the caller sets.
 */
export function planVideoSubscriptions({
  members,
  mode,
  stageDid,
  current,
}: PlanInput): VideoSubscription[] {
  const candidates = members.filter(({ isSelf, videoOn }) => !isSelf && videoOn);
  const score = ({ did, speaking }: PlanInput['members'][number]) =>
    (current.includes(did) ? 2 : 0) + (speaking ? 1 : 0);
  const pick = (from: typeof candidates, count: number): Did[] =>
    (from.length <= count
      ? from
      : [...from].sort((a, b) => score(b) - score(a)).slice(0, count)
    ).map(({ did }) => did);

  if (mode === 'stage') {
    const others = candidates.filter(({ did }) => did !== stageDid);
    const large = candidates.filter(({ did }) => did === stageDid);
    return [
      ...large.map(({ did }): VideoSubscription => ({ did, quality: 'high' })),
      ...pick(others, STAGE_THUMB_MAX).map((did): VideoSubscription => ({ did, quality: 'low' })),
    ];
  }
  const picked = pick(candidates, VIDEO_TILE_MAX);
  // With one or three videos, the first is shown larger, in a row to itself, unless the user's own
  // camera is on. So it gets a better quality.
  return picked.map((did, index) => ({
    did,
    quality: index === 0 && picked.length !== 2 ? 'high' : 'medium',
  }));
}

export function diffSubscriptions(
  before: readonly VideoSubscription[],
  next: readonly VideoSubscription[],
): { subscribe: VideoSubscription[]; unsubscribe: Did[] } {
  const qualities = new Map(before.map(({ did, quality }) => [did, quality]));
  const kept = new Set(next.map(({ did }) => did));
  return {
    subscribe: next.filter(({ did, quality }) => qualities.get(did) !== quality),
    unsubscribe: before.flatMap(({ did }) => (kept.has(did) ? [] : did)),
  };
}
