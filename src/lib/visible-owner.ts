/** Addresses that Apple creates to hide a person's real one. */
const APPLE_RELAY = /@(privaterelay\.appleid|private\.icloud)\.com$/i;

/**
 * The account name that the app shows for a sign-in. `undefined` if it is an address that Apple has
 * created, because the user doesn't know it.
 */
export function visibleOwner(method: string | undefined, owner?: string): string | undefined {
  if (method !== 'apple') return owner;
  const address = owner?.trim();
  return address && !APPLE_RELAY.test(address) ? address : undefined;
}
