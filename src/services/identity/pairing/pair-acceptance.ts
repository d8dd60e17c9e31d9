import { canonicalDid, type Did, didHex } from '@/lib/did';
import {
  openPairGrant,
  type PairGrant,
  type SealedPairGrant,
  verifyDeviceCert,
  verifyGrant,
} from '@/services/crypto';
import { type DeviceSession, sessionAuthorizes } from '@/services/e2ee/device-record';
import type * as Devices from '@/services/e2ee/device-session';
import { type DeviceFacts, describeDevice } from '@/services/identity/device-enrollment';
import type * as Store from '@/services/store/account-calls';
import { decodePairData, type PairIdentity, type PairRecoveryKey } from './pair-app-data';
import { checkRecoveryKey } from './pair-recovery-key';
import type { PairQrOffer, PendingPair } from './pair-session';

export type AcceptancePorts = DeviceFacts &
  Pick<typeof Store, 'storeGetAccountIK'> &
  Pick<typeof Devices, 'recoverSuspendedDevice' | 'publishDevice'> & {
    storeRemarkPdk(did: Did, key: string): Promise<void>;
  };

/**
 * Runs on the new device: checks the authorization that the old device has sent, then joins the
 * identity.
 */
export function createPairAcceptance(ports: AcceptancePorts) {
  async function takeBack(
    suspended: DeviceSession,
    did: Did,
    accountIkPub: string,
    recoveryKey: PairRecoveryKey | undefined,
  ): Promise<void> {
    if (!sessionAuthorizes(suspended, did) || !verifyGrant(suspended.grant, accountIkPub)) {
      throw new Error('原设备的授权或密钥无法核实，请重试扫码授权');
    }
    if (recoveryKey) await ports.storeRemarkPdk(did, recoveryKey.pdk);
  }

  return {
    /**
     * Adds this device to the identity that the old device's grant names. `checkCurrent` throws if
     * the pairing code has expired or is no longer shown. The caller must save the returned
     * `session`, which holds this device's keys for the identity.
     */
    async acceptPairGrant(
      offer: PairQrOffer,
      sealed: SealedPairGrant,
      { pairEph, dev, signerKey }: PendingPair,
      checkCurrent: () => void = () => {},
    ): Promise<{ did: Did; session: DeviceSession; identity: PairIdentity | null }> {
      /** Waits for `work`, then throws if the pairing code is no longer valid. */
      const whileShown = async <T>(work: Promise<T>): Promise<T> => {
        const result = await work;
        checkCurrent();
        return result;
      };

      checkCurrent();
      const pairGrant = openPairGrant(sealed, pairEph, offer);
      const { deviceCert: cert, grant } = pairGrant;
      const did = canonicalDid(pairGrant.did);
      const account = await whileShown(ports.storeGetAccountIK(did));
      checkGrant(pairGrant, offer, account);
      const { accountIkPub } = account;
      const { identity, recoveryKey } = decodePairData(pairGrant.appData, did);
      if (recoveryKey) checkRecoveryKey(recoveryKey, did, offer, accountIkPub);

      const suspended = await whileShown(ports.recoverSuspendedDevice(did));
      if (suspended) {
        await takeBack(suspended, did, accountIkPub, recoveryKey);
        return { did, session: suspended, identity };
      }

      const { firstDevice, session } = await whileShown(
        describeDevice({ did, keys: dev, signer: signerKey, cert, grant }, ports),
      );
      const isPublished = await whileShown(ports.publishDevice(session, firstDevice));
      if (recoveryKey) {
        if (!isPublished) throw new Error('设备登记未完成，请重试扫码授权');
        await ports.storeRemarkPdk(did, recoveryKey.pdk);
      }
      return { did, session, identity };
    },
  };
}

/** Throws unless the account key has signed that this device belongs to the identity. */
function checkGrant(
  { did, accountIkPub, deviceCert, grant }: PairGrant,
  offer: PairQrOffer,
  account: { accountIkPub: string; valid: boolean },
): void {
  const isForUs =
    isSame(didHex(deviceCert.did), didHex(did)) &&
    isSame(didHex(grant.did), didHex(did)) &&
    isSame(deviceCert.deviceId, offer.deviceId) &&
    isSame(deviceCert.ikPub, offer.deviceIkPub) &&
    isSame(grant.signerPub, offer.signerPub);
  const checks: [boolean, string][] = [
    [account.accountIkPub !== '', 'store 未返回 account-IK,无法核对 controller'],
    [account.valid, '该 DID 已注销/失效,拒绝入网'],
    [
      isSame(account.accountIkPub, accountIkPub),
      'account-IK 与 store 不一致(疑似伪造授权),已拒绝入网',
    ],
    [verifyDeviceCert(deviceCert, accountIkPub), 'DeviceCert 验签失败'],
    [verifyGrant(grant, accountIkPub), 'Grant 验签失败'],
    [isForUs, '扫码授权证书与本次设备或 DID 不匹配'],
  ];
  const failed = checks.find(([holds]) => !holds);
  if (failed) throw new Error(failed[1]);
}

const isSame = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();
