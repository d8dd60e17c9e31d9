import { hexToBytes } from '@noble/hashes/utils.js';
import { concatU8, u64BE, utf8 } from '@/services/store/bytes';

// What is signed in requests about groups: a tag that says what is asked, and the fields without
// lengths.

/** Numbers take eight bytes, also when they are decimal texts. */
type Field = number | string | Uint8Array;

export const signedForm = (tag: string, ...fields: Field[]): Uint8Array =>
  concatU8(utf8(tag), ...fields.map((field) => (typeof field === 'object' ? field : u64BE(field))));

export const groupForm = (tag: string, groupId: string, ...fields: Field[]): Uint8Array =>
  signedForm(tag, hexToBytes(groupId), ...fields);

/** For requests that need nothing but the group. */
export const timedForm = (tag: string) => (groupId: string, time: number) =>
  groupForm(tag, groupId, time);
