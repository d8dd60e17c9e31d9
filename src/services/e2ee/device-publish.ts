import { hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { CodedError, logFailure, messageOf, nothingIfDamaged } from '@/lib/errors';
import { isPassing } from '@/services/http/refusals';
import type { RegistrationBody } from '@/services/store/account-calls';
import { hexToB64, u64BE, utf8 } from '@/services/store/bytes';
import type { DeviceSession } from './device-record';
import { did16, wireAddress, wireProof } from './device-signer';
import { createPublishTracking } from './publish-tracking';

export interface PublishPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  storeLogin(did: Did, body: object): Promise<unknown>;
  storePublishDevice(did: Did, body: object): Promise<unknown>;
  storeRegisterDID(did: Did, body: RegistrationBody): Promise<unknown>;
  serverTimeNow(): number;
  isClockRejection(error: unknown): boolean;
  noteClockRejection(): void;
}

interface Neighbours {
  loadDeviceSession(): Promise<DeviceSession | null>;
  maybeRotateSpk(session: DeviceSession): Promise<void>;
}

const pendingKey = (deviceId: string) => `device.pending_publish.v1.${deviceId}`;
const registrationKey = (deviceId: string) => `device.registration.v1.${deviceId}`;

/**
 * Publishes the device's keys on its identity's server, and tells the server when the device is in
 * use.
 */
export function createDevicePublish(
  ports: PublishPorts,
  { loadDeviceSession, maybeRotateSpk }: Neighbours,
) {
  const tracking = createPublishTracking();

  /**
   * Proves by a signature that a request comes from this device. Each attempt needs a new one,
   * because the server only accepts requests that were signed just now.
   */
  function proofNow(session: DeviceSession, tag: string) {
    const now = ports.serverTimeNow();
    const device = [did16(session.did), hexToBytes(session.deviceId)];
    return wireProof(session, now, utf8(tag), ...device, u64BE(now));
  }

  async function sendPublish(session: DeviceSession, device: object): Promise<void> {
    const { did } = wireAddress(session);
    const { timestamp, ...proof } = proofNow(session, 'quenda:publish:v1');
    await ports.storePublishDevice(session.did, { did, device, ...proof, timestamp });
  }

  async function publishDevice(session: DeviceSession, device: object): Promise<boolean> {
    const { deviceId } = session;
    let clockRejected = false;
    tracking.begin(deviceId);
    try {
      await sendPublish(session, device).catch((error) => {
        if (!ports.isClockRejection(error)) throw error;
        return sendPublish(session, device);
      });
      await ports.kvSet(pendingKey(deviceId), null).catch(() => {});
      return true;
    } catch (error) {
      logFailure('[device] publish 失败(已存待发布,稍后重试):')(error);
      clockRejected = ports.isClockRejection(error);
      if (clockRejected) ports.noteClockRejection();
      await ports
        .kvSet(pendingKey(deviceId), device)
        .catch(logFailure('[device] 待发布内容保存失败:'));
      return false;
    } finally {
      tracking.end(deviceId, { clockRejected });
    }
  }

  const pendingPublish = async (deviceId: string) =>
    (await ports.kvGet(pendingKey(deviceId))) as object | null;

  /** Publishes the device's keys again if that failed before. Returns whether it had failed. */
  async function retryPendingPublish(session: DeviceSession): Promise<boolean> {
    const device = await pendingPublish(session.deviceId).catch(() => null);
    if (!device) return false;
    console.log('[device] 重试设备发布…');
    await publishDevice(session, device);
    return true;
  }

  return {
    tracking,
    pendingPublish,
    publishDevice,
    retryPendingPublish,

    /**
     * Keeps the request with which this device has registered its identity. The server may lose the
     * identity, for example when it is restored from an older backup.
     */
    keepRegistration: (deviceId: string, body: RegistrationBody): Promise<void> =>
      ports
        .kvSet(registrationKey(deviceId), body)
        .catch(logFailure('[device] registration not kept:')),

    /**
     * Call this if the server doesn't have this device's keys. Publishes them if that failed before.
     * Otherwise the server has lost the identity, and is sent its registration again. Rejects with
     * "ERR_NOT_REGISTERED_AGAIN" if the server refuses that, or if this device hasn't kept the
     * registration: another attempt wouldn't help.
     */
    async publishAgain(session: DeviceSession): Promise<void> {
      if (await retryPendingPublish(session)) return;
      const key = registrationKey(session.deviceId);
      const registration = (await ports
        .kvGet(key)
        .catch(nothingIfDamaged)) as RegistrationBody | null;
      if (!registration) throw notRegisteredAgain('no registration kept');
      const { firstDevice } = registration;
      // The device may have replaced its signed prekey since then.
      const signedPrekey = {
        ...firstDevice.signedPrekey,
        ...{ pub: hexToB64(session.spkPub), sig: hexToB64(session.spkSig) },
      };
      const device = { ...firstDevice, signedPrekey };
      await ports
        .storeRegisterDID(session.did, { ...registration, firstDevice: device })
        .catch((error) => {
          throw isPassing(error) ? error : notRegisteredAgain(messageOf(error));
        });
      console.log('[device] identity registered again');
    },

    /**
     * Tells the store that this device is in use. Also replaces its signed prekey if necessary, and
     * publishes its keys again if that failed before.
     */
    async refreshDeviceActive(): Promise<void> {
      try {
        const session = await loadDeviceSession();
        if (!session) return;
        await ports.storeLogin(session.did, {
          ...wireAddress(session),
          ...proofNow(session, 'quenda:login:v1'),
        });
        void maybeRotateSpk(session);
        void retryPendingPublish(session);
      } catch {
        // A failure doesn't matter, because the next sign-in tells the store again that the device
        // is in use.
      }
    },
  };
}

const notRegisteredAgain = (why: string) => new CodedError('ERR_NOT_REGISTERED_AGAIN', why);
