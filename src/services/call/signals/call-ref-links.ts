import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';

export const CALL_REF_LINK_CAPACITY = 64;

/** What is known of a pushed message when somebody asks for its call. */
export interface PushedRefFacts {
  /** "other": no call signal. Null: it could not be opened. */
  decodedKind: 'call' | 'other' | null;
  /** Call pushes that wait for their call. */
  pushedCount: number;
  /** The group meeting whose invite rings. */
  freshInviteMeetingId: string | null;
}

/**
 * A push names its call by the message that it announces, everything else by the meeting. Here the
 * two names meet.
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

    /** Whether two names, of either kind, mean one call. */
    sameCallRef: (a: string, b: string): boolean =>
      !!a && !!b && (a === b || callRefLink(a) === b || callRefLink(b) === a),

    /** Later links don't show in it. */
    snapshotCallRefLinks: links.get,

    /**
     * A lone push whose message is no call signal must be that of the meeting invite which rings
     * meanwhile.
     */
    resolvePushedRef(ref: string, facts: PushedRefFacts): string | null {
      const linked = callRefLink(ref);
      const { decodedKind, pushedCount, freshInviteMeetingId } = facts;
      if (!ref || linked || decodedKind !== 'other' || pushedCount !== 1) return linked;
      linkCallRef(ref, freshInviteMeetingId ?? '');
      return callRefLink(ref);
    },

    /** Null while nobody is signed in. */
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
