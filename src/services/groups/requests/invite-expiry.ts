import { hexToBytes } from '@noble/hashes/utils.js';
import { canonicalDid, type Did } from '@/lib/did';
import { CodedError, messageOf } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { groupInviteError } from '@/services/groups/invites/invite-errors';
import type { InviteExpiryState } from './group-types';
import { signedForm } from './signed-form';

// This module helps to read and change when a group's invite expires: it builds the bytes to sign
// and checks the stores' answers. Each change gives the expiry a new revision, while the invite
// keeps its version. A request for a change names the last known revision, so that it can't
// overwrite a change by another device.

export const MAX_INVITE_VERSION = 2 ** 32 - 1;
const MAX_REVISION = 2n ** 64n - 1n;

/**
 * The bytes that a device signs to read or change an invite's expiry. Stores check the signature
 * against the same bytes, so they may never change.
 */
export const inviteExpiryCanon = {
  get: readForm('quenda:group-invite-expiry-get:v1'),
  update: updateForm('quenda:group-invite-expiry-update:v1'),
  privacyGet: readForm('quenda:privacy-group-invite-expiry-get:v1'),
  privacyUpdate: updateForm('quenda:privacy-group-invite-expiry-update:v1'),
};

function readForm(tag: string) {
  return (groupId: string, time: number) => signedForm(tag, groupBytes(groupId), time);
}

function updateForm(tag: string) {
  return (groupId: string, ver: number, revision: string, expiry: number, time: number) => {
    const isExpiry = Number.isSafeInteger(expiry) && expiry >= 0;
    if (!isVersion(ver) || ver === 0 || !isExpiry) throw failure('ver/expiry');
    const group = groupBytes(groupId);
    return signedForm(tag, group, ver, inviteExpiryRevision(revision), expiry, time);
  };
}

/**
 * Checks the expiry of an invite in a store's answer. `operation` names the request in error
 * messages.
 */
export function parseInviteExpiryState(state: unknown, operation: string): InviteExpiryState {
  try {
    return read(state);
  } catch (error) {
    const code = 'ERR_INVITE_EXPIRY_RESPONSE';
    console.warn('[store] 邀请有效期响应无效', { operation, code, message: messageOf(error) });
    throw new CodedError(code, `${operation}: invalid invite expiry response`);
  }
}

function read(state: unknown): InviteExpiryState {
  if (typeof state !== 'object' || state === null || Array.isArray(state)) {
    throw new Error('missing state');
  }
  const { ver = 0, found = false, expiry = '0', revision = '0' } = state as Record<string, unknown>;
  if (!isVersion(ver) || typeof found !== 'boolean') throw new Error('invalid ver/found');
  return {
    ver,
    found,
    expiry: inviteExpiryMillis(expiry, 'expiry'),
    revision: inviteExpiryRevision(revision),
  };
}

/**
 * Checks the number of the last change to an invite's expiry, and returns it without leading zeros.
 */
export function inviteExpiryRevision(value: unknown): string {
  const revision = decimal(value);
  if (revision === null || revision > MAX_REVISION) throw failure('revision');
  return `${revision}`;
}

/**
 * Checks that the store sent a valid time in milliseconds, and returns it. `label` names the time
 * in error messages.
 */
export function inviteExpiryMillis(value: unknown, label: string): number {
  const millis = decimal(value);
  if (millis === null || millis > Number.MAX_SAFE_INTEGER) throw failure(label);
  return Number(millis);
}

/** Fails if another identity has signed in since the request was started. */
export function assertInviteExpirySession(session: DeviceSession, did: Did): void {
  const wanted = canonicalDid(did);
  const isOfWanted = [session.did, session.grant.did].every((own) => canonicalDid(own) === wanted);
  if (!isOfWanted) throw groupInviteError('ERR_IDENTITY_CHANGED');
}

const failure = (what: string): Error => new Error(`invite-expiry: invalid ${what}`);

const isVersion = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= MAX_INVITE_VERSION;

const decimal = (value: unknown): bigint | null =>
  typeof value === 'string' && /^\d+$/.test(value) ? BigInt(value) : null;

function groupBytes(groupId: string): Uint8Array {
  if (!/^([0-9a-f]{2}){1,32}$/i.test(groupId)) throw failure('groupId');
  return hexToBytes(groupId);
}
