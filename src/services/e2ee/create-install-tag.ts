import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { primitives } from '@/platform/primitives';
import { bytesToB64 } from '@/services/store/bytes';

const ID_LENGTH = 16;

/** Identifies an identity on this installation of the app. Reinstalling changes it. */
export function computeInstallTag(did: Did, installId: string): Uint8Array {
  const [body, install] = [idBytes(didHex(did)), idBytes(installId)];
  if (body.length !== ID_LENGTH || install.length !== ID_LENGTH) {
    throw new Error(
      `installTag: want a 16-byte DID and install id, got ${body.length} and ${install.length}`,
    );
  }
  return primitives.sha256(concatBytes(utf8ToBytes('quenda:install-tag:v1'), body, install));
}

/** Converts hexadecimal text to bytes. If the number of digits is odd, the last one is ignored. */
const idBytes = (hex: string): Uint8Array =>
  hexToBytes(hex.toLowerCase().slice(0, hex.length - (hex.length % 2)));

export function createInstallTag({
  getInstallDeviceId,
}: {
  getInstallDeviceId(): Promise<string>;
}) {
  return {
    installTagB64: async (did: Did): Promise<string> =>
      bytesToB64(computeInstallTag(did, await getInstallDeviceId())),
  };
}
