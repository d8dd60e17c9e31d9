import type { DidHex } from '@/lib/did';

const TAG_LENGTH = 16;
const SHORTEST_KEY = 8;
const NO_TAG = 'none';

let localTag = NO_TAG;
/** That of the task which holds the sessions. */
let heldTag: string | undefined;

/** Keeps the sessions of this phone's identities apart. Takes the device's public identity key. */
export function setLocalSessionTag(ikPub: string | null | undefined): void {
  localTag = sessionTagOf(ikPub);
}

/**
 * Runs a task on the sessions of one identity, whoever signs in meanwhile: what it has read must not
 * be saved among those of another. One task at a time.
 */
export async function holdSessionsOf<T>(ikPub: string, task: () => Promise<T>): Promise<T> {
  heldTag = sessionTagOf(ikPub);
  try {
    return await task();
  } finally {
    heldTag = undefined;
  }
}

/** Names the device in whatever it keeps of its sessions. */
export const sessionTagOf = (ikPub: string | null | undefined): string =>
  ikPub && ikPub.length >= SHORTEST_KEY ? ikPub.slice(0, TAG_LENGTH) : NO_TAG;

/**
 * Turns an operation on one place into one on a peer's device. The place is settled at the call, so
 * that a switch of identities while it runs doesn't mix their entries.
 */
export const forPeerDevice =
  <Rest extends unknown[], Result>(operation: (place: string, ...rest: Rest) => Result) =>
  (peer: DidHex, deviceHex: string, ...rest: Rest): Result =>
    operation(`${heldTag ?? localTag}.${peer}.${deviceHex}`, ...rest);

/** The phone is locked. Wait for it: a new session in place of one that can't be read now would lose messages. */
export class SessionStoreUnavailable extends Error {
  override readonly name = 'SessionStoreUnavailable';

  constructor(cause: unknown) {
    super(`session store unavailable: ${messageOf(cause) ?? cause}`);
  }
}

/** Whether the secure store failed only because the phone is locked. */
export function isTransientSecureError(error: unknown): boolean {
  const text = typeof error === 'string' ? error : messageOf(error);
  return /user interaction is not allowed|-25308/i.test(text ?? '');
}

/** Errors of native modules needn't be instances of `Error`. */
const messageOf = (error: unknown): string | undefined =>
  (error as { message?: string } | null | undefined)?.message;

/** For what can't be read: a lock ends the operation, anything else is for `recover`. */
export function unlessLocked<T>(recover: (error: unknown) => T) {
  return (error: unknown): T => {
    if (error instanceof SessionStoreUnavailable) throw error;
    if (isTransientSecureError(error)) throw new SessionStoreUnavailable(error);
    return recover(error);
  };
}

export function asUnavailable(error: unknown): never {
  throw new SessionStoreUnavailable(error);
}
