import { pushLog } from '@/diagnostics/push-diag-log';
import { logFailure } from '@/lib/errors';
import type { PendingConferenceInvite } from './pending-invite-state';

const MIN_WAIT_MS = 1000;
/**
 * The ring stops this long after the invite's expiry, so that the invite has really expired by
 * then.
 */
const SLACK_MS = 100;

interface InviteRingPorts {
  read(): {
    /** The invite to a group meeting that may ring now. */
    invite: PendingConferenceInvite | null;
    foreground: boolean;
    /** Whether a 1:1 call is ringing. A meeting's invite then has to stay silent. */
    preempted: boolean;
  };
  ring(meetingId: string): Promise<unknown>;
  stopRing(): Promise<unknown>;
  /** How long the invite is still valid. 0 if it has expired. */
  msUntilExpiry(invite: PendingConferenceInvite): number;
}

/**
 * Rings for the invite to a group meeting:
 *
 *     idle ── an invite while the app is open ──> ringing ── answered, replaced, expired ──> idle
 *                                                    └── a 1:1 call takes over the ring ──> idle
 *
 * Call `sync` whenever the values of `read` may have changed. The ring continues if the app moves
 * to the background.
 */
export function createInviteRing(ports: InviteRingPorts) {
  let ringing: string | null = null;
  let stoppedLast: string | null = null;
  let expiry: ReturnType<typeof setTimeout> | undefined;

  const note = (message: string, meetingId: string, reason?: string) =>
    pushLog('call', 'info', message, {
      ctx: { ...(reason && { reason }), mid: meetingId.slice(0, 8) },
    });

  function forget(): void {
    ringing = null;
    clearTimeout(expiry);
    expiry = undefined;
  }

  function stop(meetingId: string, reason: string): void {
    stoppedLast = meetingId;
    forget();
    note('invite ring stop', meetingId, reason);
    ports.stopRing().catch(logFailure('[invite-ring] stopRing failed:', { mid: meetingId }));
  }

  function watchExpiry(invite: PendingConferenceInvite): void {
    expiry ??= setTimeout(
      () => {
        expiry = undefined;
        sync();
      },
      Math.max(ports.msUntilExpiry(invite), MIN_WAIT_MS) + SLACK_MS,
    );
  }

  function start(invite: PendingConferenceInvite): void {
    const { meetingId } = invite.invite;
    ringing = meetingId;
    stoppedLast = null;
    watchExpiry(invite);
    note('invite ring start', meetingId);
    ports
      .ring(meetingId)
      .then(() => {
        // If the ring was stopped while it was still starting, it plays by now and has to be
        // stopped again.
        if (stoppedLast === meetingId && ringing !== meetingId) return ports.stopRing();
      })
      .catch(logFailure('[invite-ring] ring failed:', { mid: meetingId }));
  }

  function sync(): void {
    const { invite, foreground, preempted } = ports.read();
    const meetingId = invite?.invite.meetingId;
    if (ringing && preempted) {
      note('invite ring released', ringing, 'preempted-by-1v1');
      forget();
    } else if (invite && meetingId === ringing && !invite.autoJoin) {
      watchExpiry(invite);
    } else {
      if (ringing) {
        const isSame = meetingId === ringing;
        stop(ringing, isSame ? 'auto-join' : invite ? 'invite-replaced' : 'invite-gone');
      }
      if (invite && foreground && !preempted && !invite.autoJoin) start(invite);
    }
  }

  return { sync };
}
