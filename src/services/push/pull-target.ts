import type { Did } from '@/lib/did';
import { msgRefParts } from '@/services/wire/message-ref';
import type { PushEnvelope } from './receive/push-envelope';

/** Whose messages a push announces. */
export type PushPullTarget =
  | { kind: 'group'; groupAddrHex: string }
  | { kind: 'peer'; peerDid: Did }
  /** Only the device is known: its owner has to be looked up. */
  | { kind: 'peerByDevice'; senderDeviceHex: string };

export function pushPullTarget({
  ref,
  sender,
}: Pick<PushEnvelope, 'ref' | 'sender'>): PushPullTarget | null {
  const parts = msgRefParts(ref);
  if (!parts) return null;
  const { groupAddrHex, senderDeviceHex } = parts;
  if (groupAddrHex) return { kind: 'group', groupAddrHex };
  if (sender) return { kind: 'peer', peerDid: sender.did };
  return senderDeviceHex ? { kind: 'peerByDevice', senderDeviceHex } : null;
}
