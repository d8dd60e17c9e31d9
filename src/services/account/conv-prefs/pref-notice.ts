import type { Did } from '@/lib/did';

type Notifier = (owner: Did) => Promise<unknown>;

let notify: Notifier | null = null;

/** Set while there is a relay to send notices over. */
export function setPrefCommittedNotifier(notifier: Notifier | null): void {
  notify = notifier;
}

/** Tells the identity's other devices that a preference has reached the store. */
export async function notifyPrefCommitted(owner: Did): Promise<void> {
  await notify?.(owner);
}
