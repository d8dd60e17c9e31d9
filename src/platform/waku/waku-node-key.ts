import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';

const TAG = utf8ToBytes('quenda:waku-nodekey:v1');

/** Gives an installation the same peer id at every start. */
export const deriveWakuNodeKey = (installDeviceId: string): string =>
  bytesToHex(primitives.sha256(concatBytes(hexToBytes(installDeviceId), TAG)));
