/** Keeps what the relay carried, for devices that were offline. */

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
 * Files a message under the address of its session or group, and gives it if it is new. What it
 * throws is told to the sender. Whatever else travels on the relay is not for the store.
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

/** Files a message whoever sent it. */
export function fileUnchecked(state: State, now: number, payload: Uint8Array): void {
  const message = recordOf(payload);
  if (message) keep(state, now, message);
}

/** Whether it wasn't there yet. */
function keep(state: State, now: number, message: Message): boolean {
  const { sender, receiver } = message;
  const isGroup = isForGroup(message);
  const address = base64(isGroup ? receiver : sessionAddr(sender, receiver));
  const stored = { ...(Message.toJSON(message) as StoredMessage), serverTimestamp: String(now) };
  // Types that came after the schema have no name.
  if (stored.messageType === 'UNRECOGNIZED') stored.messageType = String(message.messageType);
  if (!isComplete(stored)) return false;

  // Two devices of one member of a private group count alike, under one key. What differs is kept.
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
 * Where a message comes in the order in which the app reads. That is its own clock, but one that
 * arrives late has to come after cursors that were given out already.
 */
function nextStamp({ newestStamps }: State, address: string, { hlc }: Message): string {
  const l = Number(hlc?.physicalTime ?? 0);
  const own = hex(hlcEncode10({ l, c: hlc?.logicalCounter ?? 0 }));
  const newest = newestStamps.get(address) ?? '';
  const stamp = own > newest ? own : (BigInt(`0x${newest}`) + 1n).toString(16).padStart(20, '0');
  newestStamps.set([address], stamp);
  return stamp;
}

// Keys of stored messages: the stamp in 10 bytes, the device in 16, the sequence number in 8.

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

/** One that lacks a part could never be handed out, and would hold up all that follow. */
function isComplete(message: StoredMessage): boolean {
  try {
    read(storedMessage, message);
    return true;
  } catch (error) {
    if (error instanceof FormError) return false;
    throw error;
  }
}
