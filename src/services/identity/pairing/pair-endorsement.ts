import { hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { decodeJwtClaims } from '@/lib/jwt-payload';
import type { syncWalletCreationChain } from '@/services/account/wallet-identity';
import {
  type KeyPair,
  type SealedPairGrant,
  sealPairGrant,
  signDeviceCert,
  signGrant,
  wipeAccountIk,
} from '@/services/crypto';
import type { OidcKind } from '@/services/identity/account-seed';
import type {
  createRecovery,
  RecoveredKey,
  WalletRecoveryInput,
} from '@/services/identity/backup/recovery';
import {
  type Credential,
  oidcCredential,
  oidcGateInput,
  walletCredential,
} from '@/services/identity/credential';
import { isBackupOf } from '@/services/identity/reauth';
import type { ZkMaterial } from '@/services/identity/zk-material';
import { toHex } from '@/services/store/bytes';
import { encodePairAppData, isEmail, type PairIdentity } from './pair-app-data';
import { recoveryKeyFor } from './pair-recovery-key';
import type { PairQrOffer } from './pair-session';

/** What this phone knows about a wallet identity, besides the wallet's address. */
export type PairWalletMeta = Pick<PairIdentity, 'walletId' | 'creationChain'>;

export type EndorsementPorts = Pick<
  ReturnType<typeof createRecovery>,
  'recoverOidcIdentity' | 'recoverWalletIdentity'
> & {
  cacheRemarkPdk(accountIk: KeyPair, did: Did): Promise<void>;
  syncWalletCreationChain: typeof syncWalletCreationChain;
};

/** Runs on a device of the identity: it authorizes the new device whose code was scanned. */
export function createPairEndorsement(ports: EndorsementPorts) {
  /**
   * Signs and encrypts the permission for the new device. The account key is wiped at the end, even
   * after an error.
   */
  async function endorse(
    { ik, salt }: RecoveredKey,
    offer: PairQrOffer,
    { did, credential, identityFacts }: Endorsement,
  ): Promise<SealedPairGrant> {
    try {
      if (!isBackupOf(did, credential, salt)) {
        throw new Error('重认证身份与当前 DID 不一致，拒绝扫码授权');
      }
      return sealAuthorization(ik, did, offer, await identityFacts(ik));
    } finally {
      wipeAccountIk(ik);
    }
  }

  /**
   * Loads the name of the blockchain on which the identity was created, from the settings that its
   * devices share. If that fails, the name known on this device is used.
   */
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

  return {
    /**
     * Authorizes a new device after the user has signed in again with Google or Apple. The
     * authorization also says how the user signs in, if `options` is given or the new device asks
     * for the key that encrypts the user's own data on servers.
     */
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
        credential: oidcCredential(input),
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
        credential: walletCredential(wallet),
        identityFacts: async (ik) => {
          if (!meta && offer.recoveryKeyRequest === undefined) return null;
          const creationChain = await refreshChain(ik, did, meta?.creationChain);
          return { method: 'wallet', owner: address, walletId: meta?.walletId, creationChain };
        },
      });
    },
  };
}

interface Endorsement {
  did: Did;
  credential: Credential;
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
