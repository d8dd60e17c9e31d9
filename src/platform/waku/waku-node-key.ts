import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';

const TAG = utf8ToBytes('quenda:waku-nodekey:v1');

/** Derives the node's key from the installation, so that the peer id is the same at every start. */
export const deriveWakuNodeKey = (installDeviceId: string): string =>
  bytesToHex(primitives.sha256(concatBytes(hexToBytes(installDeviceId), TAG)));
