import { bytesToHex } from '@noble/hashes/utils.js';
import { bodyOf, type Did } from '@/lib/did';

/** Addresses in topics always begin with "0x". */
export const TOPIC_ADDR_0X_PREFIX = true;

const topicOf = (address: string): string => `/im/1/${address}/proto`;

export const topicAddr = (did: Did): string => `0x${bodyOf(did)}`;

/** The topic on which an identity receives its 1:1 messages. */
export const subscribeTopic = (did: Did): string => topicOf(topicAddr(did));

/** The topic on which others send to an identity. The identity listens on the same one. */
export const publishTopic = subscribeTopic;

/** `address` is the group's address, not its id. */
export const groupTopic = (address: Uint8Array): string => topicOf(`0x${bytesToHex(address)}`);
