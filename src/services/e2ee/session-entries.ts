import type { DidHex } from '@/lib/did';

const TAG_LENGTH = 16;
const SHORTEST_KEY = 8;
const NO_TAG = 'none';

let localTag = NO_TAG;
/**
 * Names the identity whose sessions the running task of `holdSessionsOf` uses. Undefined while no
 * such task runs.
 */
let heldTag: string | undefined;

/** Selects the identity whose sessions are used, by the public identity key of its device. */
export function setLocalSessionTag(ikPub: string | null | undefined): void {
  localTag = sessionTagOf(ikPub);
}

/**
 * Runs a task with the sessions of one identity, even if another identity becomes active. Otherwise
 * sessions could be read from one identity and saved to the other. Call it only inside the session
 * lock, because only one such task may run at a time.
 */
export async function holdSessionsOf<T>(ikPub: string, task: () => Promise<T>): Promise<T> {
  heldTag = sessionTagOf(ikPub);
  try {
    return await task();
  } finally {
    heldTag = undefined;
  }
}

/** This device's name in the storage keys of its sessions. `ikPub` is its own key, not a peer's. */
export const sessionTagOf = (ikPub: string | null | undefined): string =>
  ikPub && ikPub.length >= SHORTEST_KEY ? ikPub.slice(0, TAG_LENGTH) : NO_TAG;

/**
 * Turns a function that takes a storage key into one that takes a peer's device. The storage key,
 * which also names the user's identity, is built before the function runs. So it stays the same if
 * the user switches to another identity meanwhile.
 */
export const forPeerDevice =
  <Rest extends unknown[], Result>(operation: (place: string, ...rest: Rest) => Result) =>
  (peer: DidHex, deviceHex: string, ...rest: Rest): Result =>
    operation(`${heldTag ?? localTag}.${peer}.${deviceHex}`, ...rest);

/**
 * A session can't be read because the phone is locked, or it can't be saved. Callers must try again
 * later: if they started a new session instead, messages would be lost.
 */
export class SessionStoreUnavailable extends Error {
  override readonly name = 'SessionStoreUnavailable';

  constructor(cause: unknown) {
    super(`session store unavailable: ${messageOf(cause) ?? cause}`);
  }
}

/** Whether the secure storage has failed only because the phone is locked. */
export function isTransientSecureError(error: unknown): boolean {
  const text = typeof error === 'string' ? error : messageOf(error);
  return /user interaction is not allowed|-25308/i.test(text ?? '');
}

/** Errors of native modules aren't always instances of `Error`. */
const messageOf = (error: unknown): string | undefined =>
  (error as { message?: string } | null | undefined)?.message;

/**
 * Returns a handler for errors while a stored session is read. If the phone is locked, it throws
 * `SessionStoreUnavailable`. It passes other errors to `recover`.
 */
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
