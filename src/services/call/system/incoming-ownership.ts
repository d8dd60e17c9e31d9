import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { SystemCallUi } from '@/platform/calls/system-call-ui';
import { type CallViewSources, deriveLocalCallView } from '@/services/call/view/local-call-view';

export interface IncomingOwnershipPorts {
  native: Pick<SystemCallUi, 'calls'>;
  currentIdentity(): Did | null;
  readViewSources(): CallViewSources;
  appActive(): boolean;
  /** Whether the user has turned on notifications for calls. */
  wantsCalls(did: Did): Promise<boolean>;
  /** Whether call pushes for this user reach the system's call screen. */
  registeredWithVoip(did: Did): Promise<boolean>;
}

/** Decides whether the system's call screen or the app shows an incoming call. */
export function createIncomingOwnership(ports: IncomingOwnershipPorts) {
  let allowsCalls = true;

  /** Whether a second call is ringing, which has to appear on the same screen as the first one. */
  function isSecondRinging(): boolean {
    const { calls } = deriveLocalCallView(ports.readViewSources(), serverTimeNow());
    return calls.some(
      ({ kind, dir, role, stage }) =>
        kind === '1v1' && dir === 'in' && role === 'waiting' && stage === 'ringing',
    );
  }

  return {
    ownsIncoming(): boolean {
      const calls = ports.native.calls();
      if (calls.some(({ dir, answered }) => dir === 'in' && !answered)) return true;
      if (!allowsCalls) return false;
      if (!ports.appActive()) return true;
      return calls.some(({ answered }) => answered) && isSecondRinging();
    },

    /**
     * Reads from the settings whether the system may show incoming calls. If a setting can't be
     * read, the last result stays.
     */
    async recomputeOwns(): Promise<void> {
      const did = ports.currentIdentity();
      if (!did) return;
      const [wants, isRegistered] = await Promise.all([
        ports.wantsCalls(did).catch(logFailure('[callkit] notification preferences unreadable:')),
        ports.registeredWithVoip(did).catch(logFailure('[callkit] registration unreadable:')),
      ]);
      const isKnown = wants !== undefined && isRegistered !== undefined;
      if (isKnown && ports.currentIdentity() === did) allowsCalls = wants && isRegistered;
    },
  };
}
