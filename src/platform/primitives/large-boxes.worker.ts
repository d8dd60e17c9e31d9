import '@/platform/worker-address';
import sodium from 'libsodium-wrappers';
import type { LargeBoxOptions } from './large-boxes';

export interface Task {
  bytes: Uint8Array;
  options: LargeBoxOptions;
  /** The expected hash of the bytes to decrypt. Missing if the bytes are to be encrypted. */
  sha256?: string;
}

export type Answer = { bytes?: Uint8Array; sha256: string } | { error: string };

self.onmessage = async ({ data, ports }: MessageEvent<Task>) => {
  const answer = await carryOut(data).catch((error) => ({ error: String(error) }));
  const moved = 'bytes' in answer && answer.bytes ? [answer.bytes.buffer] : [];
  ports[0]?.postMessage(answer, moved);
};

async function carryOut({ bytes, options, sha256 }: Task): Promise<Answer> {
  await sodium.ready;
  const { key, nonce, associatedData = null } = options;
  if (sha256 === undefined) {
    const sealed = sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(
      ...([bytes, associatedData, null, nonce, key] as const),
    );
    return { bytes: sealed, sha256: await hashOf(sealed) };
  }
  const found = await hashOf(bytes);
  if (found !== sha256) return { sha256: found };
  const opened = sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(
    ...([null, bytes, associatedData, nonce, key] as const),
  );
  return { bytes: opened, sha256 };
}

/** The browser's own SHA-256 is several times as fast as that of libsodium. */
const hashOf = async (bytes: Uint8Array): Promise<string> =>
  sodium.to_hex(
    new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)),
  );
