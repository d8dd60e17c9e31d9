import type { Did } from '@/lib/did';
import { msgRefParts } from '@/services/wire/message-ref';
import type { PushEnvelope } from './receive/push-envelope';

/** The conversation that a push announces a message for. */
export type PushPullTarget =
  | { kind: 'group'; groupAddrHex: string }
  | { kind: 'peer'; peerDid: Did }
  /** Only the sending device is known, so its owner must be looked up. */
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
