import { bytesToHex, concatBytes, hexToBytes } from '@noble/hashes/utils.js';
import type { KeyDistFrame } from '@/services/groups/requests/group-types';
import { u64BE } from '@/services/store/bytes';
import { bytes, explicit, optional, recordCodec, uint } from '@/services/wire/record-codec';

// The messages in which members of a normal group ask each other for keys and send them. Each is
// encrypted for its recipient. Their formats must never change.

const KEY_LENGTH = 32;
const GROUP_ID_LENGTH = 16;

/** The message that hands over a key, in Protocol Buffers. */
const distribution = recordCodec<{
  groupId: Uint8Array;
  keyEpoch: number;
  key: Uint8Array;
  announcementEpoch?: number | undefined;
  announcementKey?: Uint8Array | undefined;
}>({
  groupId: bytes(1),
  keyEpoch: uint(2),
  key: bytes(3),
  announcementEpoch: explicit(uint(4)),
  announcementKey: optional(bytes(5)),
});

export const encodeKeyDistFrame = (frame: KeyDistFrame): Uint8Array =>
  distribution.encode({
    groupId: hexToBytes(frame.groupId),
    keyEpoch: frame.keyEpoch,
    key: frame.key,
    announcementEpoch: frame.announcement?.epoch,
    announcementKey: frame.announcement?.key,
  });

/** Fails if the bytes are damaged. */
export function decodeKeyDistFrame(frame: Uint8Array): KeyDistFrame {
  const { groupId, keyEpoch, key, announcementEpoch, announcementKey } = distribution.decode(frame);
  return {
    groupId: bytesToHex(groupId),
    keyEpoch,
    key,
    ...(announcementKey?.length === KEY_LENGTH && {
      announcement: { epoch: announcementEpoch ?? 0, key: announcementKey },
    }),
  };
}

/**
 * The request for a group's keys: the group's id in 16 bytes. If only one epoch's key is wanted,
 * the epoch follows in 8 bytes.
 */
export const encodeKeyReqFrame = (groupId: string, epoch?: number): Uint8Array =>
  concatBytes(hexToBytes(groupId), epoch === undefined ? new Uint8Array() : u64BE(epoch));

export function decodeKeyReqFrame(frame: Uint8Array): { groupId: string; epoch?: number } {
  if (frame.length !== GROUP_ID_LENGTH + 8) return { groupId: bytesToHex(frame) };
  const epoch = new DataView(frame.buffer, frame.byteOffset + GROUP_ID_LENGTH).getBigUint64(0);
  return { groupId: bytesToHex(frame.subarray(0, GROUP_ID_LENGTH)), epoch: Number(epoch) };
}
