import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { decodeJwtClaims } from '@/lib/jwt-payload';
import type { syncWalletCreationChain } from '@/services/account/wallet-identity';
import {
  deriveRemarkKey,
  type KeyPair,
  openPairGrant,
  type PairGrant,
  type SealedPairGrant,
  sealPairGrant,
  signDeviceCert,
  signGrant,
  signPayload,
  verifyDeviceCert,
  verifyGrant,
  verifyPayloadSig,
  wipeAccountIk,
} from '@/services/crypto';
import { type DeviceSession, sessionAuthorizes } from '@/services/e2ee/device-record';
import type * as Devices from '@/services/e2ee/device-session';
import type * as Store from '@/services/store/account-calls';
import { hexToBytes, toHex, utf8 } from '@/services/store/bytes';
import type { OidcKind } from './account-seed';
import { oidcDid, oidcGateInput, walletDid } from './credential';
import { type DeviceFacts, describeDevice } from './device-enrollment';
import {
  decodePairData,
  encodePairAppData,
  isEmail,
  type PairIdentity,
  type PairRecoveryKey,
} from './pair-app-data';
import { type PairQrOffer, type PendingPair, requestsRecoveryKey } from './pair-session';
import type { createRecovery, RecoveredKey, WalletRecoveryInput } from './recovery';
import type { ZkMaterial } from './zk-material';

/** What this phone knows of a wallet identity beside its address. */
export type PairWalletMeta = Pick<PairIdentity, 'walletId' | 'creationChain'>;

type PairPorts = DeviceFacts &
  Pick<typeof Store, 'storeGetAccountIK'> &
  Pick<typeof Devices, 'recoverSuspendedDevice' | 'publishDevice'> &
  Pick<ReturnType<typeof createRecovery>, 'recoverOidcIdentity' | 'recoverWalletIdentity'> & {
    cacheRemarkPdk(accountIk: KeyPair, did: Did): Promise<void>;
    storeRemarkPdk(did: Did, key: string): Promise<void>;
    syncWalletCreationChain: typeof syncWalletCreationChain;
  };

/** Lets a new device into an identity: here the one that lets it in, there the one that comes. */
export function createPairAuthorization(ports: PairPorts) {
  /** The account key is gone when the task ends, however it ends. */
  async function endorse(
    { ik, salt }: RecoveredKey,
    offer: PairQrOffer,
    { did, didFor, identityFacts }: Endorsement,
  ): Promise<SealedPairGrant> {
    try {
      if (!isSame(didHex(didFor(salt)), didHex(did))) {
        throw new Error('重认证身份与当前 DID 不一致，拒绝扫码授权');
      }
      return sealAuthorization(ik, did, offer, await identityFacts(ik));
    } finally {
      wipeAccountIk(ik);
    }
  }

  /** Another device may have learnt the chain since; without an answer, what is known will do. */
  async function refreshChain(ik: KeyPair, did: Did, known: PairWalletMeta['creationChain']) {
    let chain = known;
    try {
      await ports.cacheRemarkPdk(ik, did);
      await ports.syncWalletCreationChain(
        did,
        known,
        (latest) => {
          chain = latest;
        },
        () => true,
      );
    } catch (error) {
      logFailure('[wallet-identity] pairing chain refresh failed; retaining known metadata')(error);
    }
    return chain;
  }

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
    /** With `options`, or when the new device asks for a key, it also learns how people sign in. */
    async endorseDeviceOidc(
      material: ZkMaterial,
      idToken: string,
      kind: OidcKind,
      iss: string,
      did: Did,
      offer: PairQrOffer,
      password = '',
      options?: object,
    ): Promise<SealedPairGrant> {
      const input = oidcGateInput(material, idToken, kind, iss);
      const tellsFacts = options !== undefined || offer.recoveryKeyRequest !== undefined;
      return endorse(await ports.recoverOidcIdentity(input, password), offer, {
        did,
        didFor: (salt) => oidcDid(input, salt),
        identityFacts: async () => {
          const email = decodeJwtClaims(idToken).email?.trim() ?? '';
          return tellsFacts ? { method: kind, ...(isEmail(email) && { owner: email }) } : null;
        },
      });
    },

    async endorseDeviceWallet(
      wallet: WalletRecoveryInput,
      did: Did,
      offer: PairQrOffer,
      meta?: PairWalletMeta,
    ): Promise<SealedPairGrant> {
      const { address } = wallet;
      return endorse(await ports.recoverWalletIdentity(wallet), offer, {
        did,
        didFor: (salt) => walletDid(address, salt),
        identityFacts: async (ik) => {
          if (!meta && offer.recoveryKeyRequest === undefined) return null;
          const creationChain = await refreshChain(ik, did, meta?.creationChain);
          return { method: 'wallet', owner: address, walletId: meta?.walletId, creationChain };
        },
      });
    },

    /**
     * On the new device. `checkCurrent` fails once its code is no longer shown. The session still
     * has to be saved.
     */
    async acceptPairGrant(
      offer: PairQrOffer,
      sealed: SealedPairGrant,
      { pairEph, dev, signerKey }: PendingPair,
      checkCurrent: () => void = () => {},
    ): Promise<{ did: Did; session: DeviceSession; identity: PairIdentity | null }> {
      /** No answer of a server counts for a code that was replaced meanwhile. */
      const whileShown = async <T>(work: Promise<T>): Promise<T> => {
        const result = await work;
        checkCurrent();
        return result;
      };

      checkCurrent();
      const pairGrant = openPairGrant(sealed, pairEph, offer);
      const { did, deviceCert: cert, grant } = pairGrant;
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

/** Refuses whatever the account key hasn't signed for this very device. */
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

interface Endorsement {
  did: Did;
  didFor(salt: string): Did;
  identityFacts(accountIk: KeyPair): Promise<PairIdentity | null>;
}

function sealAuthorization(
  accountIk: KeyPair,
  did: Did,
  offer: PairQrOffer,
  identity: PairIdentity | null,
): SealedPairGrant {
  const { deviceId, deviceIkPub, signerPub } = offer;
  const device = { deviceId, ik: { publicKey: hexToBytes(deviceIkPub) } };
  return sealPairGrant(
    {
      did,
      accountIkPub: toHex(accountIk.publicKey),
      deviceCert: signDeviceCert(accountIk, device, did),
      grant: signGrant(accountIk, signerPub, did),
      ...(identity && {
        appData: encodePairAppData(did, identity, recoveryKeyFor(accountIk, did, offer)),
      }),
    },
    offer,
  );
}

/** The new device can't derive the account data key, having no account key. */
function recoveryKeyFor(
  accountIk: KeyPair,
  did: Did,
  offer: PairQrOffer,
): PairRecoveryKey | undefined {
  if (!requestsRecoveryKey(offer)) return undefined;
  const key = deriveRemarkKey(accountIk);
  try {
    const pdk = toHex(key);
    return { pdk, signature: toHex(signPayload(accountIk, recoverySigningBytes(did, offer, pdk))) };
  } finally {
    key.fill(0);
  }
}

function checkRecoveryKey(
  { pdk, signature }: PairRecoveryKey,
  did: Did,
  offer: PairQrOffer,
  accountIkPub: string,
): void {
  const signed = recoverySigningBytes(did, offer, pdk);
  if (
    !requestsRecoveryKey(offer) ||
    !verifyPayloadSig(accountIkPub, signed, hexToBytes(signature))
  ) {
    throw new Error('配对恢复凭据验证失败');
  }
}

/** Ties the key to the identity and to one offer. */
export const recoverySigningBytes = (did: Did, { sigD2 }: PairQrOffer, pdk: string): Uint8Array =>
  utf8(JSON.stringify(['kelbo:pair-recovery:v1', did, sigD2, pdk]));

const isSame = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();
