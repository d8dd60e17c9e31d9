import type { SystemCallEntry } from '@/platform/calls/system-call-ui';
import type { IncomingCallHint } from '@/services/call/signals/incoming-call-hints';
import type { LocalCallView } from '@/services/call/view/local-call-view';
import {
  type CallPresentationView,
  type Links,
  liveOf,
  type PresentedCall,
  standsFor,
} from './system-call-types';

type Hint = Pick<IncomingCallHint, 'ref' | 'media' | 'action'>;

interface PresentationSources {
  domain: LocalCallView;
  /** Calls that a push has announced. */
  hints: readonly Hint[];
  /** The calls that the system's call screen shows. */
  native: readonly SystemCallEntry[];
  platform: string;
  /**
   * Whether the system's call screen shows incoming calls instead of the app. Ignored if `ownsCall`
   * is given.
   */
  ownsIncoming: boolean;
  ownsCall?(key: string): boolean;
  links: Links;
  /** Whether a call signal still waits to be handled. `ref` names the message that contained it. */
  held?(ref: string): boolean;
}

/**
 * Combines the running calls with those that pushes have announced, and selects the ones that the
 * system should show.
 */
export function deriveCallPresentationView(sources: PresentationSources): CallPresentationView {
  const { domain, platform } = sources;
  const hints = sources.hints.filter((hint) => isPending(hint, sources));

  const calls: PresentedCall[] = [...domain.calls];
  for (const hint of hints) calls.push(toCall(hint, calls.length > 0));
  const shown = platform === 'ios' ? systemCalls(sources, hints) : [];
  return {
    domain,
    calls: { calls, live: liveOf(calls) },
    systemCalls: { calls: shown, live: liveOf(shown) },
  };
}

function isPending({ ref, action }: Hint, { domain, native, links, held }: PresentationSources) {
  const meetingId = links(ref);
  if (action?.kind === 'reject' || action?.redeemed || (meetingId && !held?.(ref))) return false;
  const own = native.filter((entry) => entry.ref === ref);
  return !domain.calls.some(
    ({ key }) =>
      key === ref || key === meetingId || own.some((entry) => standsFor(entry, key, links)),
  );
}

function systemCalls(sources: PresentationSources, hints: readonly Hint[]): PresentedCall[] {
  const { domain, native, links, ownsIncoming, ownsCall } = sources;
  const isBusy = domain.live !== null || native.some(({ answered }) => answered);
  const isShown = (key: string) =>
    ownsCall ? ownsCall(key) : ownsIncoming || native.some((entry) => standsFor(entry, key, links));

  const known = domain.calls.filter(({ key, kind, dir, stage, role }) => {
    const isPrimary = role === 'primary';
    if (dir !== 'in' || stage !== 'ringing') return isPrimary;
    return isShown(key) && (isPrimary || (kind === '1v1' && isBusy));
  });
  const announced = hints
    .map((hint) => toCall(hint, domain.calls.length > 0))
    .filter(({ key, role }) => isShown(key) && (role === 'primary' || isBusy));
  return [...known, ...announced];
}

const toCall = ({ ref, media }: Hint, isBehind: boolean): PresentedCall => ({
  ...{ key: ref, kind: '1v1', dir: 'in', stage: 'hint' },
  isVideo: media === 'video',
  role: isBehind ? 'waiting' : 'primary',
});
