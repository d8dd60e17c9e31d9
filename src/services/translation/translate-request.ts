import { hexToBytes } from '@noble/hashes/utils.js';
import { canonicalDid } from '@/lib/did';
import { base64UrlEncode } from '@/services/crypto/base64url';
import { randomBytes } from '@/services/crypto/primitives';
import {
  signThirdpartyTranslateRequest,
  signTranslateRequest,
} from '@/services/crypto/translate-sign';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { did16 } from '@/services/e2ee/device-signer';
import type { TranslateServiceKind } from './create-translate-preferences';
import type { LanguageCode } from './language-names';

export type RemoteService = Exclude<TranslateServiceKind, 'offline'>;

export interface TranslationJob {
  text: string;
  /**
   * The codes of both languages are spelled as the servers expect. `src` may be "auto" for the
   * service "thirdparty", but not for the app's own translation server.
   */
  src: LanguageCode;
  tgt: LanguageCode;
}

/**
 * Builds and signs the request to a translation server. It contains only the text of a message,
 * nothing else about it.
 */
export function signedTranslateRequest(
  kind: RemoteService,
  { text, src, tgt }: TranslationJob,
  { signerSk, signerPub, grant }: Pick<DeviceSession, 'signerSk' | 'signerPub' | 'grant'>,
  ts: number,
  nonce = randomBytes(16),
) {
  const signer = { secretKey: hexToBytes(signerSk), publicKey: hexToBytes(signerPub) };
  const who = [signer, did16(grant.did), BigInt(ts), nonce] as const;
  const signature =
    kind === 'pralwen'
      ? signTranslateRequest(...who, src, tgt, text)
      : signThirdpartyTranslateRequest(...who, 'thirdparty', src, tgt, text);
  return {
    grant: {
      signer_pub: hexToBase64Url(grant.signerPub),
      did: canonicalDid(grant.did),
      sig_acctIK: hexToBase64Url(grant.sigAcctIK),
    },
    sig_signer: base64UrlEncode(signature),
    ts,
    nonce: base64UrlEncode(nonce),
    body: { text, src_lang: src, tgt_lang: tgt },
  };
}

const hexToBase64Url = (hex: string): string => base64UrlEncode(hexToBytes(hex));
