const DEFAULT_BOOST_MS = 30_000;

/**
 * The times until which database tasks run before all others ("boost"), on the monotonic clock. The
 * keys are those of the tasks: a peer's DID or a conversation id.
 */
const deadlines = new Map<string, number>();

let conversationOf: (peerDid: string) => string | null | undefined = () => null;

/**
 * Lets database tasks with this key, a peer's DID or a conversation id, run before others. Never
 * shortens a running boost.
 */
export function boostDbKey(key: string, durationMs = DEFAULT_BOOST_MS): void {
  if (!key) return;
  const deadline = performance.now() + durationMs;
  deadlines.set(key, Math.max(deadline, deadlines.get(key) ?? 0));
}

export function isDbKeyBoosted(key: string): boolean {
  const deadline = deadlines.get(key);
  if (deadline === undefined) return false;
  if (deadline > performance.now()) return true;
  deadlines.delete(key);
  return false;
}

export { isDbKeyBoosted as isBoosted };

export function unboostDbKey(key: string): void {
  deadlines.delete(key);
}

/**
 * Whether any database tasks may run before others now. Expired boosts may still count, so ask
 * `isDbKeyBoosted` about each task then.
 */
export const hasBoosts = () => deadlines.size > 0;

export function registerPeerConvResolver(resolver: typeof conversationOf): void {
  conversationOf = resolver;
}

export function boostPeerDb(peerDid: string, durationMs?: number): void {
  if (!peerDid) return;
  for (const key of keysOfPeer(peerDid)) boostDbKey(key, durationMs);
}

export function unboostPeerDb(peerDid: string): void {
  for (const key of keysOfPeer(peerDid)) unboostDbKey(key);
}

/**
 * If database tasks for this peer run before others now, those for the peer's new conversation do
 * so, too.
 */
export function boostNewConvIfPeerBoosted(peerKey: string, conversationKey: string): void {
  if (isDbKeyBoosted(peerKey)) boostDbKey(conversationKey);
}

const keysOfPeer = (peerDid: string) => [peerDid, conversationOf(peerDid) ?? ''];
