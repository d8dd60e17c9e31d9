import type { LocalCallEntry, LocalCallView } from './local-call-view';

type Rule<Answer> = (view: LocalCallView) => Answer;

const isOneToOne = ({ kind }: LocalCallEntry): boolean => kind === '1v1';
const isPrimary = ({ role }: LocalCallEntry): boolean => role === 'primary';
const isEnding = ({ stage }: LocalCallEntry): boolean => stage === 'ending';

/** Whether the call is ringing or being answered. */
const isUnanswered = ({ dir, stage }: LocalCallEntry): boolean =>
  dir === 'in' && (stage === 'ringing' || stage === 'answering');

export const isCallActive: Rule<boolean> = ({ calls }) => calls.length > 0;

/**
 * Whether the user can start a call or meeting. One that only rings doesn't prevent it. Before a
 * 1:1 call, `call-actions.ts` also checks that no other 1:1 call rings.
 */
export const canStartOutgoing: Rule<boolean> = ({ calls }) =>
  calls.every(({ stage }) => stage === 'ringing');

export const isRinging: Rule<boolean> = ({ calls }) =>
  calls.some((call) => isPrimary(call) && call.stage === 'ringing');

/**
 * Whether another incoming 1:1 call should ring, wait as the second call, or get a busy signal. Not
 * used yet: a second caller always gets a busy signal.
 */
export const secondCallDisposition: Rule<'ring' | 'waiting' | 'busy'> = ({ calls, live }) => {
  if (live && !calls.some((call) => isOneToOne(call) && !isPrimary(call))) return 'waiting';
  const isInvite = (call: LocalCallEntry) =>
    !isOneToOne(call) && call.dir === 'in' && call.stage === 'ringing';
  return calls.every(isInvite) ? 'ring' : 'busy';
};

/** The meeting id of the call or meeting that rings here or is being answered. */
export const ringingCallKey: Rule<string | null> = ({ calls }) => {
  const call = calls.find((other) => isOneToOne(other) && isPrimary(other) && isUnanswered(other));
  if (call) return call.key;

  const meetings = calls.filter((other) => !isOneToOne(other));
  const isInMeeting = meetings.some(({ stage }) => stage === 'connecting' || stage === 'live');
  return isInMeeting ? null : (meetings.find(isUnanswered)?.key ?? null);
};

/**
 * The meeting ids of the calls whose push notifications may stay: 1:1 calls that haven't ended, and
 * a group meeting that the user hasn't joined yet, if there is no other call.
 */
export const pushRingHolderKeys: Rule<string[]> = ({ calls }) =>
  calls
    .filter((call) => (isOneToOne(call) ? !isEnding(call) : isPrimary(call) && isUnanswered(call)))
    .map(({ key }) => key);

export const pushCallOver: Rule<boolean> = (view) => pushRingHolderKeys(view).length === 0;

/**
 * Whether the call that a push announced is over. If it is unknown which call that was, all calls
 * must be over.
 */
export function pushOver(
  { calls }: LocalCallView,
  ref: string | null | undefined,
  links: (ref: string) => string | null = () => null,
): boolean {
  const keys = calls.filter((call) => !isEnding(call)).map(({ key }) => key);
  if (!ref) return keys.length === 0;
  if (keys.includes(ref)) return false;
  const linked = links(ref);
  return linked ? !keys.includes(linked) : keys.length === 0;
}
