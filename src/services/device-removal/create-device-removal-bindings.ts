import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { Grant } from '@/services/crypto';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { SelfDeviceState } from '@/services/e2ee/device-standing';
import type { DeviceRemovalPorts, IdentityBinding } from '@/services/identity/device-removal-watch';

export type { DeviceRemovalPorts };
export type DeviceBinding = IdentityBinding;

const LIVE_CONNECTIONS = ['connecting', 'connected', 'reconnecting'];

interface Collaborators extends Pick<DeviceRemovalPorts, 'onRemoved' | 'onAccountRevoked'> {
  authSnapshot(): { loggedIn: boolean; did: Did; gen: number };
  loadDeviceSession(): Promise<DeviceSession | null>;
  selfDeviceState(session: DeviceSession): Promise<SelfDeviceState>;
  retryPendingPublish(session: DeviceSession): Promise<void>;
  currentCallState(): { phase: string };
  conferenceState(): { meetingId: string; seededFromInvite: boolean; conn: string };
  subscribeCallState(listener: () => void): () => void;
  subscribeConference(listener: () => void): () => void;
  signOutRemovedDevice(did: Did, gen: number): Promise<'stale' | 'welcome' | 'switched'>;
  verifyGrant(grant: Grant, accountIkPub: string): boolean;
  storeGetAccountIK(did: Did): Promise<{ accountIkPub: string; valid: boolean }>;
}

/**
 * Lets `device-removal-watch` find out whether this phone still belongs to its identity, and sign
 * out if it doesn't.
 */
export function createDeviceRemovalBindings(app: Collaborators): DeviceRemovalPorts {
  /**
   * Returns this phone's keys if the given identity is still in use, and the phone still the given
   * device. Otherwise returns null.
   */
  async function sessionOf({ did, deviceId }: DeviceBinding): Promise<DeviceSession | null> {
    const session = await app.loadDeviceSession();
    const isSame =
      session &&
      didHex(session.did) === didHex(did) &&
      session.deviceId.toLowerCase() === deviceId.toLowerCase();
    return isSame ? session : null;
  }

  async function retryPublish(binding: DeviceBinding): Promise<void> {
    const session = await sessionOf(binding);
    if (session) await app.retryPendingPublish(session);
  }

  return {
    async currentBinding() {
      const { loggedIn, did, gen } = app.authSnapshot();
      if (!loggedIn || !did) return null;
      const session = await app.loadDeviceSession();
      if (!session || app.authSnapshot().gen !== gen) return null;
      return didHex(session.did) === didHex(did) ? { did, deviceId: session.deviceId, gen } : null;
    },

    async queryState(binding) {
      const session = await sessionOf(binding);
      return session ? app.selfDeviceState(session) : 'unknown';
    },

    // Publishes the keys with which others write to this phone, if an earlier attempt has failed or
    // the server has lost them. If this fails, `device-removal-watch` tries again at its next check.
    retryPublish: (binding) =>
      void retryPublish(binding).catch(logFailure('[device-removal] device keys not published:')),

    inCall() {
      const { phase } = app.currentCallState();
      const { meetingId, seededFromInvite, conn } = app.conferenceState();
      const isInMeeting = meetingId && !seededFromInvite && LIVE_CONNECTIONS.includes(conn);
      return (phase !== 'idle' && phase !== 'ended') || Boolean(isInMeeting);
    },

    subscribeCall(listener) {
      const ends = [app.subscribeCallState(listener), app.subscribeConference(listener)];
      return () => {
        for (const end of ends) end();
      };
    },

    /**
     * The identity only counts as deleted if the server's answer contains the account key that
     * approved this device. A server that doesn't know the identity also answers that it isn't
     * valid, but without the key.
     */
    async accountRevoked(binding) {
      const session = await sessionOf(binding);
      if (!session || didHex(session.grant.did) !== didHex(binding.did)) return false;
      try {
        const { accountIkPub, valid } = await app.storeGetAccountIK(binding.did);
        return !valid && accountIkPub !== '' && app.verifyGrant(session.grant, accountIkPub);
      } catch (error) {
        logFailure('[device-removal] account status unknown:')(error);
        return false;
      }
    },

    signOut: ({ did, gen }) => app.signOutRemovedDevice(did, gen),
    onRemoved: app.onRemoved,
    onAccountRevoked: app.onAccountRevoked,
  };
}
