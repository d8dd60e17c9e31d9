import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { canonicalDid } from '@/lib/did';
import { generateSignerKey, type KeyPair, signPayload } from '@/services/crypto';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { deviceIdFromPub, type UploadIdentity } from './upload-request';

const INSTALL_KEY = 'errlog.install.v1';

interface UploadIdentityPorts {
  secureGet(key: string): Promise<string | null>;
  secureSet(key: string, text: string): Promise<void>;
  loadDeviceSession(): Promise<DeviceSession | null>;
}

/** Signs uploads with the signed-in identity's keys, or else with those of this installation. */
export function createUploadIdentity(ports: UploadIdentityPorts) {
  let installKey: Promise<KeyPair> | null = null;

  async function readOrMakeKey(): Promise<KeyPair> {
    const known = decodeKey(await ports.secureGet(INSTALL_KEY));
    if (known) return known;
    const fresh = generateSignerKey();
    const record = { sk: bytesToHex(fresh.secretKey), pk: bytesToHex(fresh.publicKey) };
    await ports.secureSet(INSTALL_KEY, JSON.stringify(record));
    return fresh;
  }

  function loadInstallKey(): Promise<KeyPair> {
    installKey ??= readOrMakeKey().catch((error) => {
      installKey = null;
      throw error;
    });
    return installKey;
  }

  return {
    async loadUploadIdentity(): Promise<UploadIdentity> {
      const install = await loadInstallKey();
      const deviceId = deviceIdFromPub(install.publicKey);
      const session = await ports.loadDeviceSession();
      if (!session?.grant?.sigAcctIK || !isCanonical(session.did)) {
        return { did: null, deviceId, grantSig: null, ...signerOf(install) };
      }
      const secretKey = hexToBytes(session.signerSk);
      const signer = { secretKey, publicKey: hexToBytes(session.signerPub) };
      const grantSig = hexToBytes(session.grant.sigAcctIK);
      return { did: session.did, deviceId, grantSig, ...signerOf(signer) };
    },
  };
}

const signerOf = (key: KeyPair): Pick<UploadIdentity, 'signerPub' | 'sign'> => ({
  signerPub: key.publicKey,
  sign: (bytes) => signPayload(key, bytes),
});

/** The server only accepts DIDs in their canonical spelling. */
function isCanonical(did: string): boolean {
  try {
    return canonicalDid(did) === did;
  } catch {
    return false;
  }
}

/** Null if the stored key is missing or damaged. A new one is then created. */
function decodeKey(text: string | null): KeyPair | null {
  try {
    const { sk, pk } = JSON.parse(text ?? '{}');
    const isWhole = [sk, pk].every((part) => /^[0-9a-f]{64}$/.test(part));
    return isWhole ? { secretKey: hexToBytes(sk), publicKey: hexToBytes(pk) } : null;
  } catch {
    return null;
  }
}
