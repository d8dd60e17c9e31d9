import { bytesToHex, concatBytes, hexToBytes } from '@noble/hashes/utils.js';
import { type DeviceKeys, type PreKeyBundle, verifySpkSig } from './device-keys';
import { CryptoError } from './errors';
import {
  deriveKey,
  toX25519,
  toX25519Secret,
  x25519KeyPair,
  x25519SharedSecret,
} from './primitives';

/** What the responder needs to calculate the initiator's secret. All fields are hexadecimal. */
export interface X3dhInitMessage {
  ikPub: string;
  ekPub: string;
  /** The responder's one-time prekey, exactly as in its bundle. Null if there was none. */
  opkPub: string | null;
}

export function x3dhInitiate(
  { ik }: Pick<DeviceKeys, 'ik'>,
  bundle: PreKeyBundle,
): { sk: Uint8Array; initMessage: X3dhInitMessage } {
  if (!verifySpkSig(bundle.ikPub, bundle.spkPub, bundle.spkSig)) {
    throw new CryptoError('INVALID_INPUT', '预密钥束 SPK 签名校验失败。');
  }
  const spkPub = hexToBytes(bundle.spkPub);
  const opkPub = bundle.opkPubs[0] ?? null;
  const ephemeral = x25519KeyPair();

  const secrets = [
    x25519SharedSecret(toX25519Secret(ik), spkPub),
    x25519SharedSecret(ephemeral.secretKey, toX25519(hexToBytes(bundle.ikPub))),
    x25519SharedSecret(ephemeral.secretKey, spkPub),
  ];
  if (opkPub !== null) {
    secrets.push(x25519SharedSecret(ephemeral.secretKey, hexToBytes(opkPub)));
  }
  return {
    sk: sharedKey(secrets),
    initMessage: {
      ikPub: bytesToHex(ik.publicKey),
      ekPub: bytesToHex(ephemeral.publicKey),
      opkPub,
    },
  };
}

/**
 * Calculates the same secret as the initiator of the session. The one-time prekey isn't removed,
 * because the same message may have to be decrypted again.
 */
export function x3dhRespond(
  { ik, spk, opks }: Pick<DeviceKeys, 'ik' | 'spk' | 'opks'>,
  { ikPub, ekPub, opkPub }: X3dhInitMessage,
): { sk: Uint8Array } {
  const ephemeral = hexToBytes(ekPub);
  const secrets = [
    x25519SharedSecret(spk.secretKey, toX25519(hexToBytes(ikPub))),
    x25519SharedSecret(toX25519Secret(ik), ephemeral),
    x25519SharedSecret(spk.secretKey, ephemeral),
  ];
  if (opkPub !== null) {
    const opk = opks.find(({ publicKey }) => bytesToHex(publicKey) === opkPub);
    if (!opk) throw new CryptoError('INVALID_INPUT', '初始消息指定的 OPK 在本设备不存在。');
    secrets.push(x25519SharedSecret(opk.secretKey, ephemeral));
  }
  return { sk: sharedKey(secrets) };
}

/** Derives the session's key. Both sides must pass the secrets in the same order. */
const sharedKey = (secrets: Uint8Array[]): Uint8Array =>
  deriveKey(concatBytes(...secrets), { info: 'x3dh:v1' });
