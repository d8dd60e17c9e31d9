import { canonicalDid, type Did } from '@/lib/did';
import { directSessionId } from '@/services/account/conv-prefs/conv-session-id';
import { acctTag } from '@/services/push/account-tag';
import type { PushData } from '@/services/push/fcm-channel';
import type { Message, MessageId } from '@/services/wire/gen/common-v1-message';
import { messageKind } from '@/services/wire/message-kinds';
import { messageRefHex } from '@/services/wire/message-ref';
import { decodePrivacyGroupMessage } from '@/services/wire/relay-codec';
import { base64, hex } from '../fields.ts';
import { allows, isBlocked } from '../servers/privacy.ts';
import type { State } from '../state.ts';
import { openToken } from './push-server.ts';

const MESSAGE = '1';
const VOICE_CALL = '2';
const VIDEO_CALL = '3';

/** A phone and the identity that wants pushes there. */
interface Target {
  did: string;
  deviceId: string;
  encToken: string;
}

/**
 * Tells the recipients' phones that there is a message, but never its content. For each message:
 *
 *   1. Does its kind need a push?
 *   2. Which phones do the receiver or the group's members have? Those that seem to be online
 *      count, too, because the app may have been closed a moment ago.
 *   3. Do the settings of their users allow this push?
 *   4. Decrypt the phone's token and pass it to the push service.
 */
export function createPushSender(
  state: State,
  now: () => number,
  send: (token: string, data: PushData) => void,
) {
  const { members, preferences, pushBinds, pushTokens, settings } = state;

  /** The phones of the message's recipients, without the sender's own devices. */
  function targetsOf(message: Message): Target[] {
    const [sender, receiver] = [base64(message.sender), base64(message.receiver)];
    const groupId = state.groupAddresses.get(receiver);
    if (!groupId) return sender === receiver ? [] : phonesOf(receiver);
    if (state.groups.get(groupId)?.kind === 'private') return boundPhones(groupId, message);
    return members
      .list(groupId)
      .filter(({ ref, status }) => status === 'MEMBER_STATUS_ACTIVE' && ref !== sender)
      .flatMap(({ ref }) => phonesOf(ref));
  }

  const phonesOf = (did: string): Target[] =>
    pushTokens.list(did).map(({ deviceId, encToken }) => ({ did, deviceId, encToken }));

  /**
   * The phones of a private group's members. The group doesn't say who they are, but each phone has
   * registered for the group's pushes with an encrypted token, which names the phone.
   */
  function boundPhones(groupId: string, { messageContent }: Message): Target[] {
    const { signPub: key, ciphertext } = decodePrivacyGroupMessage(messageContent);
    // A message without content only requests the group's keys.
    if (ciphertext.length === 0) return [];
    const sender = base64(key);
    return pushBinds
      .list(groupId)
      .filter(({ signPub, notAfter }) => signPub !== sender && Number(notAfter) > now())
      .filter(({ signPub }) => members.get(groupId, signPub)?.status === 'MEMBER_STATUS_ACTIVE')
      .map(({ encToken }) => ({ ...openToken(state, encToken), encToken }));
  }

  function isWanted({ did, deviceId }: Target, message: Message, kind: string): boolean {
    // A phone whose user has signed out has no token any more. Then its pushes for private groups
    // stop too.
    if (!pushTokens.get(did, deviceId) || state.devices.get(did, deviceId)?.revoked) return false;
    const { notifyOn, notifyDm, notifyGroup, notifyCall } = settings.get(did) ?? { notifyOn: true };
    const sender = base64(message.sender);
    if (!notifyOn || isBlocked(state, did, sender)) return false;
    if (kind !== MESSAGE) return notifyCall !== false;

    const isForGroup = message.receiver.length === 32;
    const session = isForGroup ? hex(message.receiver) : directSessionId(didOf(did), didOf(sender));
    const { muted, muteUntil } = preferences.get(did, base64(Buffer.from(session, 'hex'))) ?? {
      muted: false,
      muteUntil: '0',
    };
    if (muted && (muteUntil === '0' || now() < Number(muteUntil))) return false;
    return isForGroup
      ? notifyGroup !== false
      : notifyDm !== false && allows(state, did, 'whoCanMsg', sender);
  }

  function dataFor(message: Message, kind: string): PushData {
    const { sender, receiver, messageId, meetingGroupId } = message;
    const groupId =
      state.groupAddresses.get(base64(receiver)) ??
      (meetingGroupId?.length ? base64(meetingGroupId) : '');
    const group = state.groups.get(groupId);
    const isNamed = sender.length === 16;
    const texts = {
      ...{ v: '1', kind, ts: `${now()}` },
      ref: messageId && refOf(messageId),
      s: isNamed && hex(sender),
      sn: isNamed && state.profiles.get(base64(sender))?.nickname,
      su: isNamed && state.usernames.get(base64(sender)),
      gn: isNamed && group?.kind === 'normal' && group.name,
    };
    return Object.fromEntries(
      Object.entries(texts).flatMap(([name, text]) => (text ? [[name, text]] : [])),
    );
  }

  return {
    announce(message: Message): void {
      const kind = pushKindOf(message);
      if (!kind) return;
      const data = dataFor(message, kind);
      for (const target of targetsOf(message).filter((each) => isWanted(each, message, kind))) {
        const { token, did } = openToken(state, target.encToken);
        send(token, { ...data, acct: acctTag(didOf(did)) });
      }
    },

    /** Sends a push with any content. */
    forge(did: string, data: PushData): void {
      for (const { encToken } of phonesOf(did)) send(openToken(state, encToken).token, data);
    },
  };
}

const didOf = (base64Body: string): Did => canonicalDid(hex(Buffer.from(base64Body, 'base64')));

/** Returns nothing for messages that nobody needs to know about while the app is closed. */
function pushKindOf({ messageType }: Message): string | undefined {
  const { isPushed, invitesTo } = messageKind(messageType);
  if (invitesTo) return invitesTo === 'video' ? VIDEO_CALL : VOICE_CALL;
  return isPushed ? MESSAGE : undefined;
}

const refOf = ({ senderDeviceId, senderSeq, groupId }: MessageId): string =>
  messageRefHex({
    senderDeviceId,
    senderSeq: Number(senderSeq),
    ...(groupId.length && { groupId }),
  });
