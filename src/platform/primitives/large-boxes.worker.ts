import sodium from 'libsodium-wrappers-sumo';

export interface Task {
  method: 'seal' | 'open';
  bytes: Uint8Array;
  options: { key: Uint8Array; nonce: Uint8Array; associatedData?: Uint8Array };
}

export type Answer = { bytes: Uint8Array } | { error: string };

self.onmessage = async ({ data, ports }: MessageEvent<Task>) => {
  await sodium.ready;
  const answer = carryOut(data);
  ports[0]?.postMessage(answer, 'bytes' in answer ? [answer.bytes.buffer] : []);
};

function carryOut({ method, bytes, options }: Task): Answer {
  const { key, nonce, associatedData = null } = options;
  try {
    return {
      bytes:
        method === 'seal'
          ? sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(
              bytes,
              associatedData,
              null,
              nonce,
              key,
            )
          : sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(
              null,
              bytes,
              associatedData,
              nonce,
              key,
            ),
    };
  } catch (error) {
    return { error: String(error) };
  }
}
