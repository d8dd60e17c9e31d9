import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did } from '@/lib/did';
import type { PushedRefFacts } from '@/services/call/signals/call-ref-links';
import { INVITE_FRESH_MS } from '@/services/conference/meeting-limits';
import type { CallViewSources } from './local-call-view';

interface CallRefResolvePorts {
  readViewSources(): Pick<CallViewSources, 'invite'>;
  resolvePushedRef(ref: string, facts: PushedRefFacts): string | null;
  /** Calls that pushes have announced lately, including those that ring already. */
  incomingCallHints: {
    presentedRefs(): readonly string[];
    snapshot(): readonly unknown[];
    announced(ref: string): { callerDid?: Did | undefined } | null;
  };
  now?(): number;
}

export function createCallRefResolveModule({
  readViewSources,
  resolvePushedRef,
  incomingCallHints,
  now = serverTimeNow,
}: CallRefResolvePorts) {
  /**
   * Links a push to its call, once the message that the push announced was received. Returns the id
   * of the call's meeting, or null if it's unknown. A push that has named somebody else than the
   * inviter doesn't belong to the invite.
   */
  function notePushedRefDecoded(
    ref: string,
    decodedKind: PushedRefFacts['decodedKind'],
  ): string | null {
    if (!ref || !incomingCallHints.presentedRefs().includes(ref)) return null;
    const { invite } = readViewSources();
    const named = incomingCallHints.announced(ref)?.callerDid;
    const isTheirs = !named || bodyOf(named) === bodyOf(invite?.inviterDid ?? '');
    const isFresh = invite !== null && now() - invite.ts <= INVITE_FRESH_MS && isTheirs;
    return resolvePushedRef(ref, {
      decodedKind,
      pushedCount: incomingCallHints.snapshot().length,
      freshInviteMeetingId: isFresh ? invite.meetingId : null,
    });
  }

  return { notePushedRefDecoded };
}
