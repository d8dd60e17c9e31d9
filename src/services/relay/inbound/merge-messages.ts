import { breathe } from '@/lib/breather';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { RelayEnvelope } from './relay-envelope';

interface MergePorts {
  /** Whether messaging still runs for this device. */
  sameAccount(session: DeviceSession): boolean;
  beginMergeBatch(): void;
  endMergeBatch(): void;
  mergeGuarded(message: RelayEnvelope, ownDid: Uint8Array): Promise<boolean>;
  openSettlement(session: DeviceSession): (merged: readonly RelayEnvelope[]) => Promise<void>;
}

/**
 * Merges messages into their conversations, which change and are saved once for all of them. False
 * when the account changed meanwhile: the journal then keeps them for its next time.
 */
export async function mergeMessages(
  { sameAccount, beginMergeBatch, endMergeBatch, mergeGuarded, openSettlement }: MergePorts,
  messages: readonly RelayEnvelope[],
  ownDid: Uint8Array,
  session: DeviceSession,
): Promise<boolean> {
  const settle = openSettlement(session);
  const merged: RelayEnvelope[] = [];
  beginMergeBatch();
  try {
    for (const message of messages) {
      await breathe();
      if (!sameAccount(session)) return false;
      if (await mergeGuarded(message, ownDid)) merged.push(message);
    }
  } finally {
    endMergeBatch();
  }
  await settle(merged);
  return true;
}
