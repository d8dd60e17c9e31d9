import { bytesToHex } from '@noble/hashes/utils.js';
import { bodyOf, type Did } from '@/lib/did';
import { primitives } from '@/platform/primitives';

/** In the name of a topic, the address of the person or group always begins with "0x". */
export const TOPIC_ADDR_0X_PREFIX = true;

const topicOf = (address: string): string => `/im/1/${address}/proto`;

export const topicAddr = (did: Did): string => `0x${bodyOf(did)}`;

/** The topic on which a person receives their 1:1 messages. */
export const subscribeTopic = (did: Did): string => topicOf(topicAddr(did));

/** The topic on which others write to a person, who listens on the same one. */
export const publishTopic = subscribeTopic;

/**
 * The topic on which a group's messages are published. `address` is the group's address, not its
 * id.
 */
export const groupTopic = (address: Uint8Array): string => topicOf(`0x${bytesToHex(address)}`);

/** A topic that nobody else uses. To relays it looks like a person's. */
export const newTopic = (): string => topicOf(`0x${bytesToHex(primitives.randomBytes(16))}`);
