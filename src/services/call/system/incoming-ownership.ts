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
  /** Whether the identity wants to be told of calls. */
  wantsCalls(did: Did): Promise<boolean>;
  /** Whether pushes for it reach the system's own call screen. */
  registeredWithVoip(did: Did): Promise<boolean>;
}

/** Decides who shows an incoming call: the phone's own call screen, or the app. */
export function createIncomingOwnership(ports: IncomingOwnershipPorts) {
  let allowsCalls = true;

  /** A second call rings where the first one is. */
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

    /** Never fails: what can't be read leaves everything as it was. */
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
