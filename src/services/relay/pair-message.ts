/**
 * The message with which a device adds a new one to the account. It is JSON on a topic that only
 * the pairing code names. Its content, which proves that the new device belongs to the account, is
 * encrypted for that device.
 */
import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { SealedPairGrant } from '@/services/crypto';
import { utf8Decode } from '@/services/crypto/utf8';
import type { RelayTransport } from './relay-transport';

export interface PairMessage extends SealedPairGrant {
  /** The sign-in method of the account: "google", "wallet" or "apple". */
  method?: string;
}

export const pairTopic = (channelId: string): string => `/quenda/pair/${channelId}`;

export const encodePairMessage = (message: PairMessage): Uint8Array =>
  utf8ToBytes(JSON.stringify(message));

/**
 * Reads the message that adds a new device to the account. Null for other payloads, because anybody
 * can publish on the pairing code's topic.
 */
export function decodePairMessage(payload: Uint8Array): PairMessage | null {
  try {
    const message = JSON.parse(utf8Decode(payload));
    const { channelId, d1EphPub, ciphertext } = Object(message) as Record<string, unknown>;
    const isWhole = [channelId, d1EphPub, ciphertext].every((part) => typeof part === 'string');
    return isWhole ? message : null;
  } catch {
    return null;
  }
}

export const publishPairMessage = (
  transport: Pick<RelayTransport, 'publish'>,
  message: PairMessage,
  method?: string,
): Promise<void> =>
  transport.publish(
    pairTopic(message.channelId),
    encodePairMessage(method ? { ...message, method } : message),
    { ephemeral: true },
  );

/**
 * Listens for the message that adds this new device to the account. It may arrive several times.
 * Returns a function that stops listening.
 */
export const subscribePairMessage = (
  transport: Pick<RelayTransport, 'subscribe'>,
  channelId: string,
  handle: (message: PairMessage) => void,
): (() => void) =>
  transport.subscribe(pairTopic(channelId), (payload) => {
    const message = decodePairMessage(payload);
    if (message?.channelId === channelId) handle(message);
  });
