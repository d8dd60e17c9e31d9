import { CALL_GROUP_MSG_TYPE, CALL_MSG_TYPE, type MessageType, MSG_TYPE } from './message-types';

/** How a type of message is treated by senders and receivers. Stores keep messages of all types. */
export interface MessageKind {
  /** The part of the app that processes the message on the receiving device. */
  handler:
    | 'chat'
    | 'receipts'
    | 'group receipts'
    | 'group keys'
    | 'group key requests'
    | 'account'
    | 'calls'
    | 'meetings';
  /**
   * Whether people would miss the message. If so, a notice in the conversation tells them when it
   * can't be decrypted.
   */
  isMissed: boolean;
  /** Whether the sender gets a receipt when the message arrives. */
  isAcknowledged: boolean;
  /**
   * Whether failures to decrypt live messages of this type are ignored. With other types, repeated
   * failures make both devices begin a new session.
   */
  isFailureIgnored: boolean;
  /**
   * Whether the message means the same whenever it arrives, so that it may be decrypted before its
   * turn.
   */
  isOrderFree: boolean;
  /**
   * What the sender's other devices get. "later": a copy in the store, which they find when they
   * next look. "at once": also a copy over the relay. "none": no copy.
   */
  ownCopy: 'later' | 'at once' | 'none';
  /**
   * Whether this device fetches missing messages at once if a message that the user sent from
   * another device has to wait for them.
   */
  isOwnGapUrgent: boolean;
  /** Whether muted members of a group may send messages of this kind. */
  isOpenToMuted: boolean;
  /**
   * Whether the message causes a push, so that its recipient learns of it while the app is closed.
   */
  isPushed: boolean;
  /** The kind of call, if the message makes phones ring. */
  invitesTo?: 'audio' | 'video';
}

// The following constants are the usual values of each family of types. The rows of the table only
// name what differs.

const CONTENT: MessageKind = {
  handler: 'chat',
  isMissed: true,
  isAcknowledged: true,
  isFailureIgnored: false,
  isOrderFree: false,
  ownCopy: 'at once',
  isOwnGapUrgent: true,
  isOpenToMuted: false,
  isPushed: true,
};

/** A reaction or an edit, which belongs to an earlier message. */
const CHANGE: MessageKind = {
  ...CONTENT,
  isMissed: false,
  isAcknowledged: false,
  isOpenToMuted: true,
  isPushed: false,
};

const RECEIPT: MessageKind = {
  handler: 'receipts',
  isMissed: false,
  isAcknowledged: false,
  isFailureIgnored: true,
  isOrderFree: false,
  ownCopy: 'none',
  isOwnGapUrgent: false,
  isOpenToMuted: true,
  isPushed: false,
};

/** A message between apps that people never see. */
const NOTICE: MessageKind = {
  handler: 'account',
  isMissed: false,
  isAcknowledged: true,
  isFailureIgnored: false,
  isOrderFree: true,
  ownCopy: 'later',
  isOwnGapUrgent: true,
  isOpenToMuted: false,
  isPushed: false,
};

const CALL: MessageKind = {
  handler: 'calls',
  isMissed: false,
  isAcknowledged: false,
  isFailureIgnored: true,
  isOrderFree: false,
  ownCopy: 'later',
  isOwnGapUrgent: false,
  isOpenToMuted: false,
  isPushed: false,
};

const MEETING: MessageKind = { ...CALL, handler: 'meetings' };

const { INVITE_AUDIO, INVITE_VIDEO, RINGING, ACCEPT, REJECT, BUSY, CANCEL, HANGUP, MISSED } =
  CALL_MSG_TYPE;
const { GROUP_INVITE_AUDIO, GROUP_INVITE_VIDEO, GROUP_REKEY, GROUP_CTRL } = CALL_GROUP_MSG_TYPE;

const KINDS: Readonly<Record<MessageType, MessageKind>> = {
  [MSG_TYPE.UNSPECIFIED]: CONTENT,
  [MSG_TYPE.HELLO]: CONTENT,
  [MSG_TYPE.MESSAGE]: CONTENT,
  [MSG_TYPE.GROUP_MESSAGE]: CONTENT,
  [MSG_TYPE.IMAGE]: CONTENT,
  [MSG_TYPE.VIDEO]: CONTENT,
  [MSG_TYPE.FILE]: CONTENT,
  [MSG_TYPE.VOICE]: CONTENT,
  [MSG_TYPE.INVITE_CARD]: CONTENT,
  [MSG_TYPE.SYSTEM]: { ...CONTENT, isPushed: false },
  [MSG_TYPE.REACTION]: CHANGE,
  [MSG_TYPE.EDIT]: CHANGE,

  [MSG_TYPE.DELIVERED]: RECEIPT,
  [MSG_TYPE.READ]: RECEIPT,
  [MSG_TYPE.GROUP_READ]: {
    ...RECEIPT,
    handler: 'group receipts',
    ownCopy: 'later',
    isOpenToMuted: false,
  },

  [MSG_TYPE.GROUP_KEY_DIST]: { ...NOTICE, handler: 'group keys' },
  [MSG_TYPE.GROUP_KEY_REQ]: { ...NOTICE, handler: 'group key requests', ownCopy: 'none' },
  // Only private groups use this type. `privacy-intake` processes it without looking at its
  // `handler`, which `CONTENT` sets.
  [MSG_TYPE.PRIVACY_KEY_UPDATE]: { ...CONTENT, isMissed: false, isPushed: false },
  [MSG_TYPE.ACCOUNT_SYNC]: { ...NOTICE, isAcknowledged: false },

  [INVITE_AUDIO]: { ...CALL, isPushed: true, invitesTo: 'audio' },
  [INVITE_VIDEO]: { ...CALL, isPushed: true, invitesTo: 'video' },
  [RINGING]: CALL,
  [ACCEPT]: CALL,
  [REJECT]: CALL,
  [BUSY]: CALL,
  [CANCEL]: CALL,
  // "Hang up" and "missed" are shown in the conversation, also on the user's other devices.
  [HANGUP]: { ...CALL, ownCopy: 'at once' },
  [MISSED]: { ...CALL, ownCopy: 'at once' },
  [GROUP_INVITE_AUDIO]: { ...MEETING, ownCopy: 'none', isPushed: true, invitesTo: 'audio' },
  [GROUP_INVITE_VIDEO]: { ...MEETING, ownCopy: 'none', isPushed: true, invitesTo: 'video' },
  [GROUP_REKEY]: MEETING,
  [GROUP_CTRL]: MEETING,
};

/**
 * Newer apps send types that this one doesn't know. They are treated like texts, but cause no push.
 */
const UNKNOWN: MessageKind = { ...CONTENT, isPushed: false };

/** A message without a type is treated like a text. */
export function messageKind(type: number = MSG_TYPE.MESSAGE): MessageKind {
  return Object.hasOwn(KINDS, type) ? KINDS[type as MessageType] : UNKNOWN;
}

/** Whether the type is `DELIVERED` or `READ`. `GROUP_READ` doesn't count. */
export const isReceiptType = (type: number | undefined): boolean =>
  messageKind(type).handler === 'receipts';
