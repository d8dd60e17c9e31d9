/** What Apple gives out in place of somebody's own address. */
const APPLE_RELAY = /@(privaterelay\.appleid|private\.icloud)\.com$/i;

/** By what a sign-in names its owner, as far as that tells people something. */
export function visibleOwner(method: string | undefined, owner?: string): string | undefined {
  if (method !== 'apple') return owner;
  const address = owner?.trim();
  return address && !APPLE_RELAY.test(address) ? address : undefined;
}
