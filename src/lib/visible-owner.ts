/** Addresses that Apple creates to hide a person's real one. */
const APPLE_RELAY = /@(privaterelay\.appleid|private\.icloud)\.com$/i;

/** The account name of a sign-in, if it means something to people. */
export function visibleOwner(method: string | undefined, owner?: string): string | undefined {
  if (method !== 'apple') return owner;
  const address = owner?.trim();
  return address && !APPLE_RELAY.test(address) ? address : undefined;
}
