import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import { createListeners } from '@/lib/listeners';
import { type AnnouncedCall, type ArrivedCall, isTrueOf } from './announced-call';

export const INCOMING_CALL_HINT_TTL_MS = 120_000;
export const INCOMING_CALL_HINT_CAPACITY = 64;

/** The button that the user pressed on the notification of a call. */
export interface BannerPress {
  kind: 'accept' | 'reject';
  /**
   * When the user pressed the button on the notification, in server time like all times in this
   * file.
   */
  at: number;
  /** What the notification said. Null if it is from an older version of the app. */
  said: AnnouncedCall | null;
  /**
   * Set when the call arrives and the app reacts to the button that the user pressed on its
   * notification, so that it never reacts twice.
   */
  redeemed?: true;
}

/** Created when a push announces a call. The invite itself comes over a relay or from a store. */
export interface IncomingCallHint {
  /** The name that the push uses for the message with the invite. */
  ref: string;
  accountDid: Did;
  /** Missing if the push didn't name the caller. */
  callerDid?: Did;
  receivedAt: number;
  /** When the call began, according to the push. */
  eventAt: number;
  media: 'audio' | 'video';
  /** The service that has delivered the push. So far always "unknown". */
  source: string;
  /** "presented" once the app handles the push as a new call, even if no notification is shown. */
  lease: 'pending' | 'presented';
  action: BannerPress | null;
}

/** Whether both arguments mean the same call. Each is a push's reference or a meeting's id. */
type SameCall = (ref: string, key: string) => boolean;

export type IncomingCallHints = ReturnType<typeof createIncomingCallHints>;

/**
 * Connects the push of a call, the button that the user pressed on its notification, and the call
 * itself. If the button was pressed before the push was processed, that is remembered until then.
 */
export function createIncomingCallHints({ now = serverTimeNow }: { now?(): number } = {}) {
  let account: Did | null = null;
  let firstPresentedAt = 0;
  const hints = new Map<string, IncomingCallHint>();
  /**
   * Buttons that the user pressed on a call's notification before the app had processed the call's
   * push. The keys are the `ref` of each push.
   */
  const early = new Map<string, BannerPress>();
  const listeners = createListeners('[call] hint listener failed:');

  function prune(at = now()): void {
    const before = hints.size + early.size;
    keepRecent(hints, ({ receivedAt }) => at - receivedAt);
    keepRecent(early, (press) => at - press.at);
    if (hints.size + early.size < before) listeners.tell();
  }

  const pressOf = (ref: string): BannerPress | null =>
    hints.get(ref)?.action ?? early.get(ref) ?? null;

  function keepPress(ref: string, press: BannerPress | null): void {
    const hint = hints.get(ref);
    if (hint) hints.set(ref, { ...hint, action: press });
    else if (press) early.set(ref, press);
    else early.delete(ref);
    listeners.tell();
  }

  function find(
    isIt: (ref: string, press: BannerPress) => boolean,
  ): (BannerPress & { ref: string }) | null {
    prune();
    for (const ref of [...hints.keys(), ...early.keys()]) {
      const press = pressOf(ref);
      if (press && isIt(ref, press)) return { ...press, ref };
    }
    return null;
  }

  const pressFor = (call: ArrivedCall, same: SameCall) =>
    find((ref, { said }) => same(ref, call.meetingId) && said !== null && isTrueOf(said, call));

  function withdrawMatching(key: string, same: SameCall): string[] {
    prune();
    const refs = [...new Set([...hints.keys(), ...early.keys()])].filter((ref) => same(ref, key));
    for (const ref of refs) {
      hints.delete(ref);
      early.delete(ref);
    }
    if (refs.length > 0) listeners.tell();
    return refs;
  }

  return {
    /**
     * Forgets the calls that pushes have announced to the former user, and which buttons were
     * pressed on their notifications. Presses are kept if no user was known yet, because they may
     * have started the app.
     */
    activateAccount(did: Did | null): void {
      if (did === account) return;
      const isFirst = account === null;
      account = did;
      const isEmpty = hints.size === 0 && (isFirst || early.size === 0);
      hints.clear();
      if (!isFirst) early.clear();
      if (!isEmpty) listeners.tell();
    },

    /**
     * Adds a call that a push has announced. Returns false if the push is for another user than the
     * signed-in one.
     */
    offer(hint: Omit<IncomingCallHint, 'lease' | 'action'>): boolean {
      prune();
      const { ref, accountDid } = hint;
      if (!account || bodyOf(accountDid) !== bodyOf(account) || !ref) return false;
      const lease = hints.get(ref)?.lease ?? 'pending';
      const action = pressOf(ref);
      hints.delete(ref);
      early.delete(ref);
      hints.set(ref, { ...hint, lease, action });
      prune();
      listeners.tell();
      return true;
    },

    /**
     * Notes that the app handles the push as a new call, even if no notification is shown. Returns
     * false if no push has announced the call.
     */
    markPresented(ref: string): boolean {
      prune();
      const hint = hints.get(ref);
      if (!hint) return false;
      if (hint.lease === 'presented') return true;
      hints.set(ref, { ...hint, lease: 'presented' });
      firstPresentedAt ||= now();
      listeners.tell();
      return true;
    },

    /**
     * Remembers which button the user has pressed. A "reject" can't be replaced by a later press.
     */
    recordAction(
      ref: string,
      kind: BannerPress['kind'],
      said: AnnouncedCall | null,
      at = now(),
    ): boolean {
      prune(at);
      const former = pressOf(ref)?.kind;
      if (former === kind || former === 'reject') return false;
      keepPress(ref, { kind, at, said });
      return true;
    },

    /** What the push or its notification has said about the call. Null if there was neither. */
    announced: (ref: string): AnnouncedCall | null => hints.get(ref) ?? pressOf(ref)?.said ?? null,

    /**
     * Which button the user has pressed on this notification. `key` is a push's reference or a
     * meeting's id. To answer a call, use `pressFor`, which also compares who calls.
     */
    peekMatchingAction: (key: string, same: SameCall) => find((ref) => same(ref, key)),

    /**
     * Which button the user has pressed on the notification of this call. A notification that named
     * somebody else wasn't this call's.
     */
    pressFor,

    /** The same as `pressFor`, but only once, so that the app doesn't react twice. */
    redeemMatchingAction(
      call: ArrivedCall,
      same: SameCall,
    ): (BannerPress & { ref: string }) | null {
      const found = pressFor(call, same);
      if (!found || found.redeemed) return null;
      const { ref, ...press } = found;
      keepPress(ref, { ...press, redeemed: true });
      return { ...found, redeemed: true };
    },

    /** The same as `pressFor`, and forgets the press. */
    takeMatchingAction(call: ArrivedCall, same: SameCall): BannerPress | null {
      const found = pressFor(call, same);
      if (!found) return null;
      const { ref, ...press } = found;
      keepPress(ref, null);
      return press;
    },

    presentedRefs(): string[] {
      prune();
      const shown = [...hints.values()].filter(({ lease }) => lease === 'presented');
      return shown.map(({ ref }) => ref);
    },
    snapshot(): IncomingCallHint[] {
      prune();
      return [...hints.values()];
    },
    /** When this process first handled a push as a new call, or 0. */
    firstPresentedAt: (): number => firstPresentedAt,

    withdraw: (ref: string): boolean => withdrawMatching(ref, (a, b) => a === b).length > 0,
    withdrawMatching,
    subscribe: listeners.add,
  };
}

/** Removes expired entries, then the oldest ones if there are still too many. */
function keepRecent<T>(entries: Map<string, T>, ageOf: (entry: T) => number): void {
  for (const [ref, entry] of entries) {
    const isTooOld = ageOf(entry) > INCOMING_CALL_HINT_TTL_MS;
    if (isTooOld || entries.size > INCOMING_CALL_HINT_CAPACITY) entries.delete(ref);
  }
}

export const incomingCallHints = createIncomingCallHints();
