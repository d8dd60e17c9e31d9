import { serverTimeNow } from '@/core/server-clock';
import type { PushedRefFacts } from '@/services/call/signals/call-ref-links';
import { type CallViewSources, INVITE_FRESH_MS } from './local-call-view';

interface CallRefResolvePorts {
  readViewSources(): Pick<CallViewSources, 'invite'>;
  resolvePushedRef(ref: string, facts: PushedRefFacts): string | null;
  /** Calls that a push has announced and that haven't arrived yet. */
  incomingCallHints: {
    presentedRefs(): readonly string[];
    snapshot(): readonly unknown[];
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
   * Records the kind of a message that a call push announced, once it is decrypted. Returns the id
   * of the meeting that the push belongs to.
   */
  function notePushedRefDecoded(
    ref: string,
    decodedKind: PushedRefFacts['decodedKind'],
  ): string | null {
    if (!ref || !incomingCallHints.presentedRefs().includes(ref)) return null;
    const { invite } = readViewSources();
    const isFresh = invite !== null && now() - invite.ts <= INVITE_FRESH_MS;
    return resolvePushedRef(ref, {
      decodedKind,
      pushedCount: incomingCallHints.snapshot().length,
      freshInviteMeetingId: isFresh ? invite.meetingId : null,
    });
  }

  return { notePushedRefDecoded };
}
