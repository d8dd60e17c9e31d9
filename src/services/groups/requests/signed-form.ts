import { hexToBytes } from '@noble/hashes/utils.js';
import { concatU8, u64BE, utf8 } from '@/services/store/bytes';

// Builds the bytes that are signed in requests about groups: a tag that names the request, then the
// fields without their lengths.

/** A string is a number in decimal digits. Both kinds of numbers take eight bytes. */
type Field = number | string | Uint8Array;

export const signedForm = (tag: string, ...fields: Field[]): Uint8Array =>
  concatU8(utf8(tag), ...fields.map((field) => (typeof field === 'object' ? field : u64BE(field))));

export const groupForm = (tag: string, groupId: string, ...fields: Field[]): Uint8Array =>
  signedForm(tag, hexToBytes(groupId), ...fields);

/** Builds the bytes to sign for requests that contain only the group and the time. */
export const timedForm = (tag: string) => (groupId: string, time: number) =>
  groupForm(tag, groupId, time);
