import type { SystemCallLook } from './system-call-look';
import { type SystemCallMemory, trimRows } from './system-call-memory';
import type { SystemCallOptions } from './system-call-options';
import { desired, reconcile } from './system-call-reconcile';
import type { SystemCallStatus } from './system-call-status';
import { aliasesOf, type SystemCallOp, standsFor } from './system-call-types';

interface SystemCallPassPorts {
  options: SystemCallOptions;
  memory: SystemCallMemory;
  look(): SystemCallLook;
  apply(op: SystemCallOp): void;
  status: Pick<SystemCallStatus, 'get' | 'set'>;
}

/** Compares the app's calls with the system's call screen, and tells the system what differs. */
export function createSystemCallPass(ports: SystemCallPassPorts) {
  const { options, memory, look, apply, status } = ports;
  const { native, centralized } = options;
  const { suppressed, endedRinging, seen, refused, inFlight } = memory;
  let meetings: string[] = [];
  let toldLinks: ReadonlyMap<string, string> = new Map();

  function tellLinks(): void {
    const links = options.callRefLinks();
    for (const [ref, meetingId] of links) {
      if (toldLinks.get(ref) !== meetingId) native.link(ref, meetingId);
    }
    toldLinks = links;
  }

  function retireMeetings({ domain }: SystemCallLook): void {
    const current = domain.calls.flatMap(({ kind, key }) => (kind === 'conf' ? [key] : []));
    for (const key of meetings) if (!current.includes(key)) native.retireIncomingOwner?.(key);
    meetings = current;
  }

  const isInView = ({ view, sources }: SystemCallLook, key: string): boolean =>
    view.calls.some((call) => call.key === key || call.key === sources.links(key));

  /**
   * Forgets a call that has ended on the system's screen, after the app has stopped showing it too.
   */
  function forgetGone(now: SystemCallLook): void {
    for (const key of endedRinging) if (!isInView(now, key)) endedRinging.delete(key);
    for (const [key, wasShown] of suppressed) {
      if (isInView(now, key)) suppressed.set(key, true);
      else if (wasShown) suppressed.delete(key);
    }
    trimRows(suppressed);
  }

  /**
   * Without `centralized`, the user can answer a second call on the system's screen. The app then
   * answers it here when the first call is over.
   */
  function followAnswers({ view, sources }: SystemCallLook): void {
    const { acceptingSecond, deferredAccept } = memory;
    const entries = native.calls();
    const isOnSystem = (key: string) =>
      entries.some((entry) => standsFor(entry, key, sources.links));
    const firstOf = (name: string) =>
      view.calls.find(({ key, role }) => key === name && role === 'primary');

    if (acceptingSecond && (firstOf(acceptingSecond) || !isOnSystem(acceptingSecond))) {
      memory.acceptingSecond = null;
    }
    if (!deferredAccept) return;
    const call = firstOf(deferredAccept);
    const isTurn = call?.kind === '1v1' && call.stage === 'ringing';
    if (isTurn || !isOnSystem(deferredAccept)) memory.deferredAccept = null;
    if (isTurn) options.accept(deferredAccept);
  }

  function noteSeen({ view }: SystemCallLook): void {
    for (const { key, kind, dir, stage } of view.calls) {
      seen.delete(key);
      seen.set(key, { kind, dir, stage });
    }
  }

  function ownsIncoming({ domain, hints, isOwned }: SystemCallLook): boolean {
    const ringing = domain.calls.filter(({ dir, stage }) => dir === 'in' && stage === 'ringing');
    const keys = [...ringing.map(({ key }) => key), ...hints.map(({ ref }) => ref)];
    return endedRinging.size > 0 || (keys.length > 0 ? keys.some(isOwned) : memory.owns);
  }

  function tidy({ view, entries, sources }: SystemCallLook): void {
    const shown = new Set(view.calls.map(({ key }) => key));
    const refs = new Set(native.calls().map(({ ref }) => ref));
    for (const key of refused) if (!shown.has(key)) refused.delete(key);
    for (const key of memory.video.keys()) {
      if (!shown.has(key) && !inFlight.has(key)) memory.video.delete(key);
    }
    for (const told of [memory.confirmed, memory.readied]) {
      for (const ref of told) if (!refs.has(ref)) told.delete(ref);
    }
    const known = new Set(entries.flatMap((entry) => aliasesOf(entry, sources.links)));
    trimRows(seen, (key) => [shown, known, inFlight].some((keys) => keys.has(key)));
  }

  return function pass(): void {
    memory.owns = options.owns();
    tellLinks();
    const now = look();
    const { domain, hints, entries, view, systemCalls, sources } = now;
    retireMeetings(now);
    // `isOwned` also tells the native side whether the system's call screen shows the call, so it
    // must be called for each incoming one.
    const incoming = domain.calls.flatMap(({ key, dir }) => (dir === 'in' ? [key] : []));
    for (const key of [...incoming, ...hints.map(({ ref }) => ref)]) now.isOwned(key);

    forgetGone(now);
    followAnswers(now);
    noteSeen(now);
    const { ops, answeredPending, waitingOnSystem } = reconcile({
      ...{ centralized, memo: memory, view, links: sources.links, snapshot: entries },
      desired: desired(systemCalls, {
        ...{ centralized, owns: true, nameFor: options.nameFor },
        suppressed: now.isSuppressed,
      }),
      terminated: options.terminated,
      conferenceAnsweredElsewhere: options.conferenceAnsweredElsewhere,
      lastResult: options.lastResult(),
      owns: memory.owns,
      hold: new Set([memory.acceptingSecond, memory.deferredAccept].filter((key) => key !== null)),
    });
    for (const op of ops) apply(op);

    const before = status.get();
    const after = { ownsIncoming: ownsIncoming(now), answeredPending, waitingOnSystem };
    status.set(after);
    const ringing = domain.calls.find(
      ({ dir, role, stage }) => dir === 'in' && role === 'primary' && stage === 'ringing',
    );
    // The system has refused the call or stopped showing it, so the app has to ring instead.
    if (before.ownsIncoming && !after.ownsIncoming && ringing) options.onAppRinging(ringing.key);
    tidy(now);
  };
}
