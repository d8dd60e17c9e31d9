/** Stores the messages that the relay carried, for devices that were offline. */

import { hlcEncode10, sessionAddr } from '@/services/relay/addresses';
import { Message, MessageType } from '@/services/wire/gen/common-v1-message';
import { type messages, storedMessage } from '../contract/messages.ts';
import { base64, FormError, hex, read, sha256 } from '../fields.ts';
import type { Handlers } from '../http.ts';
import type { State, StoredMessage } from '../state.ts';
import { maySpeak } from './groups/speakers.ts';
import { allows } from './privacy.ts';

const PAIRING_TOPICS = '/quenda/pair/';

type Paths = '/v1/messages' | '/v1/reactions/list' | '/v1/relations/stranger';
type PullIndex = { hlc: string; senderDeviceId: string; senderSeq: string };

/**
 * Stores a message under the address of its chat, and returns it if it is new. Ignores payloads
 * that aren't messages, and group messages that their sender may not write. Errors that it throws
 * are sent to the sender.
 */
export function fileMessage(
  state: State,
  now: number,
  topic: string,
  payload: Uint8Array,
): Message | undefined {
  if (topic.startsWith(PAIRING_TOPICS)) return undefined;
  const message = recordOf(payload);
  if (!message) return undefined;
  const { sender, receiver } = message;
  if (isCall(message) && !allows(state, base64(receiver), 'whoCanCall', base64(sender))) {
    throw new Error('ERR_CALL_NOT_ALLOWED');
  }
  if (isForGroup(message) && !maySpeak(state, now, message)) return undefined;
  return keep(state, now, message) ? message : undefined;
}

/** Stores a message without checking its sender. */
export function fileUnchecked(state: State, now: number, payload: Uint8Array): void {
  const message = recordOf(payload);
  if (message) keep(state, now, message);
}

/** Stores the message. Returns false if it is incomplete or already there. */
function keep(state: State, now: number, message: Message): boolean {
  const { sender, receiver } = message;
  const isGroup = isForGroup(message);
  const address = base64(isGroup ? receiver : sessionAddr(sender, receiver));
  const stored = { ...(Message.toJSON(message) as StoredMessage), serverTimestamp: String(now) };
  // Some message types have no name in the schema, so their number is stored.
  if (stored.messageType === 'UNRECOGNIZED') stored.messageType = String(message.messageType);
  if (!isComplete(stored)) return false;

  // Two devices of one member of a private group share a key, and so use the same ids. Therefore a
  // message counts as a repeat only if its content is the same too.
  const id = placeOf(stored.messageId);
  const content = hex(sha256(message.messageContent));
  if (state.messageIds.get(address, id, content)) return false;
  state.messageIds.set([address, id, content], true);

  const stamp = nextStamp(state, address, message);
  state.messages.set([address, stamp + id], stored);
  if (!isGroup) state.senders.set([base64(receiver), base64(sender)], base64(sender));
  if (message.messageType === MessageType.MESSAGE_TYPE_REACTION && stored.anchorMsgId) {
    state.reactions.set([address, placeOf(stored.anchorMsgId), stamp + id], stored);
  }
  return true;
}

export const messagesServer = (state: State): Pick<Handlers<typeof messages>, Paths> => ({
  '/v1/messages': ({ sessionId, limit, startToPullIndex }) => {
    const after = startToPullIndex && keyOf(startToPullIndex);
    const { items, last, isEnd } = state.messages.page([sessionId], { after, limit });
    const index = last ? indexOf(last) : startToPullIndex;
    return { messages: items, ...(index && { maxPullIndex: index }), reachedEnd: isEnd };
  },
  '/v1/reactions/list': ({ addr, targetMsgId }) => ({
    reactions: state.reactions.list(addr, Buffer.from(targetMsgId, 'base64').toString('hex')),
  }),
  '/v1/relations/stranger': ({ did }) => ({
    strangerList: state.senders
      .list(did)
      .filter((sender) => sender !== did)
      .filter((sender) => !state.relations.get(did, sender) && !state.blocks.get(did, sender)),
  }),
});

/**
 * Returns the stamp by which the store orders its messages. It is the message's own clock, but a
 * late message gets a higher one, because apps only ask for messages after the last stamp that they
 * know.
 */
function nextStamp({ newestStamps }: State, address: string, { hlc }: Message): string {
  const l = Number(hlc?.physicalTime ?? 0);
  const own = hex(hlcEncode10({ l, c: hlc?.logicalCounter ?? 0 }));
  const newest = newestStamps.get(address) ?? '';
  const stamp = own > newest ? own : (BigInt(`0x${newest}`) + 1n).toString(16).padStart(20, '0');
  newestStamps.set([address], stamp);
  return stamp;
}

// The next three functions convert between a message's id and its key in the store. The key
// consists of the message's stamp (10 bytes), the sender's device (16 bytes) and the sequence
// number (8 bytes).

const placeOf = (id: { senderDeviceId: string; senderSeq: string }) =>
  hex(Buffer.from(id.senderDeviceId, 'base64')) +
  BigInt(id.senderSeq).toString(16).padStart(16, '0');

const keyOf = (index: PullIndex) => hex(Buffer.from(index.hlc, 'base64')) + placeOf(index);

const indexOf = (key: string): PullIndex => ({
  hlc: base64(Buffer.from(key.slice(0, 20), 'hex')),
  senderDeviceId: base64(Buffer.from(key.slice(20, 52), 'hex')),
  senderSeq: BigInt(`0x${key.slice(52)}`).toString(),
});

function recordOf(payload: Uint8Array): Message | undefined {
  try {
    const message = Message.decode(payload);
    const { length } = message.receiver;
    return length === 32 || (length === 16 && message.sender.length === 16) ? message : undefined;
  } catch {
    return undefined;
  }
}

const isForGroup = ({ receiver }: Message) => receiver.length === 32;

const isCall = (message: Message) =>
  !isForGroup(message) &&
  (message.messageType === MessageType.MESSAGE_TYPE_CALL_INVITE_AUDIO ||
    message.messageType === MessageType.MESSAGE_TYPE_CALL_INVITE_VIDEO);

/**
 * Whether the message has all fields that phones expect from the store. An incomplete one could
 * never be fetched, and would block all messages after it.
 */
function isComplete(message: StoredMessage): boolean {
  try {
    read(storedMessage, message);
    return true;
  } catch (error) {
    if (error instanceof FormError) return false;
    throw error;
  }
}
