import { type Did, didHex } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import type { Grant } from '@/services/crypto';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { SelfDeviceState } from '@/services/e2ee/device-standing';
import type { DeviceRemovalPorts, IdentityBinding } from '@/services/identity/device-removal-watch';

export type { DeviceRemovalPorts };
export type DeviceBinding = IdentityBinding;

const LIVE_CONNECTIONS = ['connecting', 'connected', 'reconnecting'];

/** Tell the user what has happened to this device or its identity. */
export interface DeviceNotices extends Pick<DeviceRemovalPorts, 'onRemoved' | 'onAccountRevoked'> {
  /** The server has lost the identity, and this device can't register it again. */
  onIdentityLost(): void;
}

interface Collaborators extends DeviceNotices {
  authSnapshot(): { loggedIn: boolean; did: Did; gen: number };
  loadDeviceSession(): Promise<DeviceSession | null>;
  selfDeviceState(session: DeviceSession): Promise<SelfDeviceState>;
  publishAgain(session: DeviceSession): Promise<void>;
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
  /** The lost identities that the user was told about since the start of the app. */
  const toldLost = new Set<Did>();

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

  async function publishAgain(binding: DeviceBinding): Promise<void> {
    const session = await sessionOf(binding);
    try {
      if (session) await app.publishAgain(session);
    } catch (error) {
      if (hasCode(error, 'ERR_NOT_REGISTERED_AGAIN')) await tellIfLost(binding);
      throw error;
    }
  }

  /**
   * Tells the user if the server doesn't know the identity. It does know an identity that was
   * deleted, or that was registered again on another device. During a call this waits for the next
   * check.
   */
  async function tellIfLost(binding: DeviceBinding): Promise<void> {
    const { did } = binding;
    if (toldLost.has(did)) return;
    const { accountIkPub } = await app.storeGetAccountIK(did);
    if (accountIkPub !== '' || inCall() || !(await sessionOf(binding)) || toldLost.has(did)) return;
    toldLost.add(did);
    app.onIdentityLost();
  }

  function inCall(): boolean {
    const { phase } = app.currentCallState();
    const { meetingId, seededFromInvite, conn } = app.conferenceState();
    const isInMeeting = meetingId && !seededFromInvite && LIVE_CONNECTIONS.includes(conn);
    return (phase !== 'idle' && phase !== 'ended') || Boolean(isInMeeting);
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
      void publishAgain(binding).catch(logFailure('[device-removal] device keys not published:')),

    inCall,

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
