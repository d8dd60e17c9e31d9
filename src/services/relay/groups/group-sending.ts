import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import type { MessageOrder, SendConfirmation, TextAttempt } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { NormalGroupSending } from '@/services/groups/wire/group-transport';
import type { SendStamp } from '@/services/groups/wire/group-wire-message';
import type { PrivacyGroupSending } from '@/services/groups/wire/privacy-group-transport';
import { groupAddr, type HlcStamp } from '@/services/relay/addresses';
import { withSentSeq } from '@/services/relay/plaintext-sender';
import type { RelayTransport } from '@/services/relay/relay-transport';
import { advanceSendHlc, nextSeq, pseudonymCounter } from '@/services/relay/seq-hlc';
import type { PrivacyMember } from './keys/privacy/as-member';

/**
 * The number and clock from an earlier attempt to send a message. With them, the repeated message
 * keeps its id and its place in the chat.
 */
interface FormerStamp extends Pick<TextAttempt, 'takeClock'> {
  seq?: number | undefined;
  hlc?: HlcStamp | undefined;
}

/**
 * Collects what a message to a normal group needs: the connection, this device's signing key, and
 * the message's number and clock.
 */
export async function asDevice(
  transport: RelayTransport,
  { did, deviceId: deviceIdHex, signerSk, signerPub, grant }: DeviceSession,
  groupId: string,
  former?: FormerStamp,
): Promise<NormalGroupSending> {
  const signer = { did, deviceIdHex, signerSk, signerPub, grant };
  return { transport, signer, groupId, ...(await stampFor(deviceIdHex, groupId, former)) };
}

/**
 * Collects what a message to a private group needs. It is signed with the user's key in this group,
 * so that nobody learns who they are.
 */
export async function asPseudonym(
  transport: RelayTransport,
  { did, groupId, identity }: Pick<PrivacyMember, 'did' | 'groupId' | 'identity'>,
  former?: FormerStamp,
): Promise<PrivacyGroupSending> {
  const counter = pseudonymCounter(did, bytesToHex(identity.sign.publicKey));
  return { transport, identity, groupId, ...(await stampFor(counter, groupId, former)) };
}

/**
 * Gives a message its number and its clock. `counter` names the sender whose messages are numbered:
 * this device's id in hex, or a `pseudonymCounter` in private groups.
 */
export async function stampFor(
  counter: string,
  groupId: string,
  { seq, hlc, takeClock = (next) => next() }: FormerStamp = {},
): Promise<SendStamp> {
  const number = seq ?? (await nextSeq(counter));
  const timestamp = serverTimeNow();
  const address = bytesToHex(groupAddr(hexToBytes(groupId)));
  const clock = hlc ?? (await takeClock(() => advanceSendHlc(address, timestamp)));
  return { seq: number, hlc: clock, timestamp };
}

/**
 * The number and clock of an earlier attempt to send the text. `dev` names the sender in the order
 * of messages: this device, or in a private group the user's signing key.
 */
export function formerStampOf(
  dev: string,
  { order, reuseSeq, takeClock }: TextAttempt,
): FormerStamp {
  // The number and clock of an earlier attempt. They don't count if this phone had another device
  // id then, or the user another key in the private group: the present one may already have used
  // that number.
  const former = order?.dev === dev ? order : undefined;
  return {
    seq: order ? former?.seq : reuseSeq,
    hlc: former && { l: former.l, c: former.c },
    takeClock,
  };
}

/**
 * Saves the text's number and clock for a repeated attempt, and then sends the text to the group.
 */
export async function publishText(
  { seq, hlc }: SendStamp,
  dev: string,
  { keepOrder }: TextAttempt,
  publish: (order: MessageOrder) => Promise<unknown>,
): Promise<Pick<SendConfirmation, 'seq' | 'order'>> {
  const order = { ...hlc, dev, seq };
  try {
    await keepOrder?.(order);
    await publish(order);
  } catch (error) {
    throw withSentSeq(error, seq);
  }
  return { seq, order };
}
