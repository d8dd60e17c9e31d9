import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';

export const CALL_REF_LINK_CAPACITY = 64;

/** What `resolvePushedRef` needs to know to find the call that a push notification announces. */
export interface PushedRefFacts {
  /**
   * What the message that the push announced contains. "other": no call signal. Null: it couldn't
   * be decrypted.
   */
  decodedKind: 'call' | 'other' | null;
  /** The number of calls that pushes have announced lately, including those that ring already. */
  pushedCount: number;
  /** The id of the group meeting whose invite is ringing. */
  freshInviteMeetingId: string | null;
}

/**
 * Links the two names of a call. A push names it by the message that it announces, everything else
 * by the meeting id.
 */
export function createCallRefLinks() {
  const links = createSnapshot<ReadonlyMap<string, string>>(new Map());
  let account: Did | null = null;

  function linkCallRef(ref: string, meetingId: string): void {
    if (!ref || !meetingId || links.get().get(ref) === meetingId) return;
    const others = [...links.get()].filter(([other]) => other !== ref);
    links.set(new Map([...others, [ref, meetingId] as const].slice(-CALL_REF_LINK_CAPACITY)));
  }

  function clearCallRefLinks(): void {
    if (links.get().size > 0) links.set(new Map());
  }

  const callRefLink = (ref: string): string | null => links.get().get(ref) ?? null;

  return {
    linkCallRef,
    callRefLink,
    clearCallRefLinks,

    /**
     * Whether both arguments name the same call, by the reference in a push or by the meeting id.
     */
    sameCallRef: (a: string, b: string): boolean =>
      !!a && !!b && (a === b || callRefLink(a) === b || callRefLink(b) === a),

    /** Returns which meeting belongs to which push. Later changes don't affect the returned map. */
    snapshotCallRefLinks: links.get,

    /**
     * Returns the meeting id of the call that the push notification `ref` announces, or null if
     * it's unknown. A push whose message is no call signal is taken to announce the group meeting
     * that is ringing, if no other push has announced a call lately.
     */
    resolvePushedRef(ref: string, facts: PushedRefFacts): string | null {
      const linked = callRefLink(ref);
      const { decodedKind, pushedCount, freshInviteMeetingId } = facts;
      if (!ref || linked || decodedKind !== 'other' || pushedCount !== 1) return linked;
      linkCallRef(ref, freshInviteMeetingId ?? '');
      return callRefLink(ref);
    },

    /**
     * Forgets which meeting belongs to which push if another user signs in. Null means that nobody
     * is signed in.
     */
    bindCallRefLinkAccount(did: Did | null): void {
      if (did === account) return;
      account = did;
      clearCallRefLinks();
    },

    subscribeCallRefLinks: (listener: () => void): (() => void) =>
      links.subscribe(() => {
        try {
          listener();
        } catch (error) {
          logFailure('[call] call ref listener failed:')(error);
        }
      }),
  };
}

export const {
  linkCallRef,
  callRefLink,
  sameCallRef,
  snapshotCallRefLinks,
  resolvePushedRef,
  clearCallRefLinks,
  bindCallRefLinkAccount,
  subscribeCallRefLinks,
} = createCallRefLinks();
