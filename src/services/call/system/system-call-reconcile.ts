import type { SystemCallEndReason, SystemCallEntry } from '@/platform/calls/system-call-ui';
import type { CallEndResult } from '@/services/call/manager/call-manager-types';
import {
  aliasesOf,
  type DesiredSystemCall,
  type Links,
  type PresentedCall,
  type PresentedCalls,
  type ReconcileMemo,
  type SeenCall,
  type SystemCallOp,
} from './system-call-types';

interface DesiredOptions {
  /** If true, the system's screen shows only one call, even if another one rings during it. */
  centralized: boolean;
  /**
   * Whether the system's call screen shows incoming calls instead of the app. Counts only for calls
   * that `ownsCall` doesn't decide.
   */
  owns: boolean;
  ownsCall?(key: string): boolean | undefined;
  suppressed?(key: string): boolean;
  nameFor?(call: PresentedCall): string;
}

interface ReconcileInput {
  centralized: boolean;
  desired: readonly DesiredSystemCall[];
  /** The calls that the system's call screen shows. */
  snapshot: readonly SystemCallEntry[];
  view: PresentedCalls;
  links: Links;
  memo: ReconcileMemo;
  /** How the last 1:1 call ended. */
  lastResult: CallEndResult | null;
  /** Whether an incoming call must appear on the system's call screen instead of in the app. */
  owns: boolean;
  /** Whether the app knows that this call has ended. */
  terminated?(key: string): boolean;
  conferenceAnsweredElsewhere?(key: string): boolean;
  /**
   * The ids of calls that the user has answered on the system's call screen during another call.
   * That screen keeps them until the app has answered them, too.
   */
  hold?: ReadonlySet<string>;
}

interface Reconciliation {
  ops: SystemCallOp[];
  /**
   * The user has answered on the system's call screen, but the app isn't connecting the call yet.
   */
  answeredPending: boolean;
  /** A second call is ringing on the system's call screen. */
  waitingOnSystem: boolean;
}

type EndOp = Extract<SystemCallOp, { op: 'end' }>;

/** The calls that the system's call screen should show. */
export const desired = (
  { calls, live }: PresentedCalls,
  { centralized, owns, ownsCall, suppressed, nameFor }: DesiredOptions,
): DesiredSystemCall[] =>
  calls.flatMap((call) => {
    const { key, kind, dir, stage, role, isVideo } = call;
    const isPrimary = role === 'primary';
    const isOwned = dir === 'out' || (ownsCall?.(key) ?? owns);
    if ((centralized && !isPrimary) || suppressed?.(key) || !isOwned) return [];

    const rings = dir === 'in' && (stage === 'hint' || stage === 'ringing');
    const isSecond = stage === 'hint' ? live !== null : kind === '1v1';
    const isWanted = stage === 'ending' || isPrimary || (rings && isSecond);
    if (!isWanted) return [];
    return [
      {
        ...{ key, kind, dir, stage, role, isVideo },
        ...{ answered: !rings, name: nameFor?.(call) ?? '', keepOnly: stage === 'ending' },
      },
    ];
  });

/**
 * Compares the calls that the system's call screen should show with its entries. An entry that
 *
 *     stands for a wanted call ............. is updated if something has changed
 *     is a second one for the same call .... is ended: of the two, the answered one stays
 *     stands for no wanted call ............ is ended with its reason, or kept while that is unknown
 *
 * A wanted call without an entry is reported, unless that is in progress or was refused, or the
 * user has already answered the call in the app.
 */
export function reconcile(input: ReconcileInput): Reconciliation {
  const { centralized, snapshot, links, memo } = input;
  const isOver = (key: string) => {
    const id = links(key) ?? key;
    return input.terminated?.(id) || input.conferenceAnsweredElsewhere?.(id);
  };
  const wanted = input.desired.filter(({ key }) => !isOver(key));
  const { matches, doubles, strangers } = match(wanted, snapshot, links);
  const linkOps = snapshot.flatMap(({ ref, linked }): SystemCallOp[] => {
    const meetingId = links(ref);
    const isNews = meetingId && meetingId !== ref && meetingId !== linked;
    return isNews ? [{ op: 'link', ref, meetingId }] : [];
  });
  const adopted = centralized ? null : findAdoption(input, wanted, matches, strangers);
  if (adopted) {
    linkOps.push({ op: 'link', ref: adopted.entry.ref, meetingId: adopted.call.key });
    matches.set(adopted.call, adopted.entry);
    strangers.delete(adopted.entry);
  }

  const ends = new Map<string, EndOp>();
  for (const { ref } of doubles) ends.set(ref, endOp(ref, 'elsewhere', true));
  for (const entry of strangers) {
    const end = endOf(entry, input);
    if (end && !ends.has(end.ref)) ends.set(end.ref, end);
  }
  const callOf = new Map(Array.from(matches, ([call, entry]) => [entry, call]));
  const present = wanted.filter(({ keepOnly }) => !keepOnly);
  const matched = present.flatMap((call) => {
    const entry = matches.get(call);
    return entry?.answered === call.answered ? [{ call, entry }] : [];
  });
  return {
    ops: [
      ...linkOps,
      ...ends.values(),
      ...present.filter((call) => !matches.has(call)).flatMap((call) => reportOf(call, memo)),
      ...matched.flatMap((pair) => updateOf(pair, memo)),
      ...matched.flatMap((pair) => progressOf(pair, memo)),
    ],
    answeredPending: snapshot.some((entry) => {
      const stage = callOf.get(entry)?.stage ?? 'hint';
      const isBehind = ['hint', 'ringing', 'answering'].includes(stage);
      return entry.answered && entry.dir === 'in' && !ends.has(entry.ref) && isBehind;
    }),
    waitingOnSystem: wanted.some(
      ({ key, kind, role, stage, answered }) =>
        role === 'waiting' &&
        kind === '1v1' &&
        stage === 'ringing' &&
        !answered &&
        !memo.refused.has(key),
    ),
  };
}

/** Why a call ended, derived from its last known state. */
export function endReason(
  seen: SeenCall | undefined,
  lastResult: CallEndResult | null,
): SystemCallEndReason {
  if (!seen || seen.kind === 'conf') return 'remote';
  if (seen.stage === 'hint') return 'unanswered';
  switch (lastResult) {
    case 'answered_elsewhere':
      return 'elsewhere';
    case 'rejected':
      return seen.dir === 'in' ? 'declined' : 'remote';
    case 'missed':
      return 'unanswered';
    case 'failed':
      return 'failed';
    default:
      return 'remote';
  }
}

/**
 * For each call that the system's call screen should show, finds the entry that is already there.
 * Of two entries, the answered one is used.
 */
function match(
  wanted: readonly DesiredSystemCall[],
  snapshot: readonly SystemCallEntry[],
  links: Links,
) {
  const matches = new Map<DesiredSystemCall, SystemCallEntry>();
  const doubles: SystemCallEntry[] = [];
  const strangers = new Set<SystemCallEntry>();
  const answered = snapshot.filter((entry) => entry.answered);
  for (const entry of new Set([...answered, ...snapshot])) {
    const call = aliasesOf(entry, links)
      .map((alias) => wanted.find(({ key }) => key === alias))
      .find((found) => found !== undefined);
    if (!call) strangers.add(entry);
    else if (matches.has(call)) doubles.push(entry);
    else matches.set(call, entry);
  }
  return { matches, doubles, strangers };
}

/**
 * Finds an answered call on the system's call screen and one in the app that must be the same,
 * because all others are matched already. Null if there is more than one candidate on either side.
 */
function findAdoption(
  { view, links, memo }: ReconcileInput,
  wanted: readonly DesiredSystemCall[],
  matches: ReadonlyMap<DesiredSystemCall, SystemCallEntry>,
  strangers: ReadonlySet<SystemCallEntry>,
) {
  const isUnknown = (alias: string) =>
    [view.calls.find(({ key }) => key === alias), memo.seen.get(alias)].every(
      (call) => !call || call.stage === 'hint',
    );
  const orphans = [...strangers].filter(
    (entry) => entry.answered && entry.dir === 'in' && aliasesOf(entry, links).every(isUnknown),
  );
  const candidates = wanted.filter(
    (call) =>
      call.answered &&
      call.dir === 'in' &&
      !call.keepOnly &&
      !matches.has(call) &&
      !memo.inFlight.has(call.key),
  );
  const [[entry, ...others], [call, ...rivals]] = [orphans, candidates];
  return entry && call && others.length + rivals.length === 0 ? { entry, call } : null;
}

/**
 * How to end an entry of the system's call screen that stands for no wanted call, for example
 * because the app shows that call itself. Returns null if the entry must stay for now.
 */
function endOf(entry: SystemCallEntry, input: ReconcileInput): EndOp | null {
  const { centralized, view, links, memo, lastResult, owns, hold } = input;
  const { ref, dir, answered } = entry;
  const aliases = aliasesOf(entry, links);
  const canonical = (key: string) => links(key) ?? key;
  const seen = aliases.map((alias) => memo.seen.get(alias)).find((call) => call !== undefined);

  if (aliases.some((alias) => input.conferenceAnsweredElsewhere?.(alias))) {
    return endOp(ref, 'elsewhere');
  }
  if (aliases.some((alias) => input.terminated?.(canonical(alias)))) {
    return endOp(ref, endReason(seen, lastResult));
  }
  const live = view.live?.key;
  const isOther = live && ![live, canonical(live)].some((key) => aliases.includes(key));
  if (centralized && isOther && dir === 'in') return endOp(ref, 'declined');
  if (aliases.some((alias) => hold?.has(alias))) return null;
  if (view.calls.some(({ key }) => aliases.includes(key))) return endOp(ref, 'elsewhere', true);
  if (seen) return endOp(ref, endReason(seen, lastResult));
  return dir === 'in' && !answered && !owns ? endOp(ref, 'remote', true) : null;
}

const endOp = (ref: string, reason: SystemCallEndReason, onlyIfRinging = false): EndOp => ({
  op: 'end',
  ref,
  reason,
  onlyIfRinging,
});

function reportOf(
  { key, dir, answered, isVideo, name }: DesiredSystemCall,
  { inFlight, refused }: ReconcileMemo,
): SystemCallOp[] {
  if (inFlight.has(key) || refused.has(key)) return [];
  if (!answered) return [{ op: 'reportIncoming', key, isVideo, name }];
  return dir === 'out' ? [{ op: 'startOutgoing', key, isVideo, name }] : [];
}

interface Matched {
  call: DesiredSystemCall;
  entry: SystemCallEntry;
}

function updateOf({ call, entry }: Matched, { video }: ReconcileMemo): SystemCallOp[] {
  const { key, stage, isVideo } = call;
  if (stage === 'hint' || video.get(key) === isVideo) return [];
  const name = entry.dir === 'out' ? call.name : '';
  return [{ op: 'update', ref: entry.ref, key, name, isVideo }];
}

function progressOf(
  { call: { stage }, entry }: Matched,
  { confirmed, readied }: ReconcileMemo,
): SystemCallOp[] {
  const { ref, dir, answered } = entry;
  if (!answered) return [];
  const isLive = stage === 'live';
  const isNews = !confirmed.has(ref);
  if (dir === 'out') return isLive && isNews ? [{ op: 'reportOutgoingConnected', ref }] : [];
  return [
    ...(isLive && !readied.has(ref) ? [{ op: 'answerReady', ref } as const] : []),
    ...((isLive || stage === 'connecting') && isNews ? [{ op: 'confirm', ref } as const] : []),
  ];
}
