import { CALL_GROUP_MSG_TYPE, CALL_MSG_TYPE, type MessageType, MSG_TYPE } from './message-types';

/** How a message is treated on its way. Stores keep all of them, whatever their type. */
export interface MessageKind {
  /** Who takes it in on the receiving device. */
  taker:
    | 'chat'
    | 'receipts'
    | 'group receipts'
    | 'group keys'
    | 'group key requests'
    | 'account'
    | 'calls'
    | 'meetings';
  /** Whether people would miss it: if it doesn't open, a line in the conversation says so. */
  isMissed: boolean;
  /** Whether its sender is told that it arrived. */
  isAcknowledged: boolean;
  /** Whether it says nothing of the session that it came in, or comes again anyway. */
  isQuiet: boolean;
  /** Whether it means the same whenever it comes, and may be opened before its turn. */
  isOrderFree: boolean;
  /**
   * What the sender's other devices get: a copy that they find in the store when they next look, one
   * that the relay brings at once as well, or none.
   */
  ownCopy: 'later' | 'at once' | 'none';
  /** Whether a member whom the group has muted may still send it. */
  isOpenToMuted: boolean;
  /** Whether a closed app is woken for it. */
  isPushed: boolean;
  /** What it invites to, if it makes phones ring. */
  invitesTo?: 'audio' | 'video';
}

// What most of a family have in common. A row names what is different.

const CONTENT: MessageKind = {
  taker: 'chat',
  isMissed: true,
  isAcknowledged: true,
  isQuiet: false,
  isOrderFree: false,
  ownCopy: 'at once',
  isOpenToMuted: false,
  isPushed: true,
};

/** A reaction or an edit, which comes to a message that is there already. */
const CHANGE: MessageKind = {
  ...CONTENT,
  isMissed: false,
  isAcknowledged: false,
  isOpenToMuted: true,
  isPushed: false,
};

const RECEIPT: MessageKind = {
  taker: 'receipts',
  isMissed: false,
  isAcknowledged: false,
  isQuiet: true,
  isOrderFree: false,
  ownCopy: 'none',
  isOpenToMuted: true,
  isPushed: false,
};

/** Something that one app tells another, and people never see. */
const NOTICE: MessageKind = {
  taker: 'account',
  isMissed: false,
  isAcknowledged: true,
  isQuiet: false,
  isOrderFree: true,
  ownCopy: 'later',
  isOpenToMuted: false,
  isPushed: false,
};

const CALL: MessageKind = {
  taker: 'calls',
  isMissed: false,
  isAcknowledged: false,
  isQuiet: true,
  isOrderFree: false,
  ownCopy: 'later',
  isOpenToMuted: false,
  isPushed: false,
};

const MEETING: MessageKind = { ...CALL, taker: 'meetings' };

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
    taker: 'group receipts',
    ownCopy: 'later',
    isOpenToMuted: false,
  },

  [MSG_TYPE.GROUP_KEY_DIST]: { ...NOTICE, taker: 'group keys' },
  [MSG_TYPE.GROUP_KEY_REQ]: { ...NOTICE, taker: 'group key requests', ownCopy: 'none' },
  // Travels only on the topics of private groups, which have their own way in.
  [MSG_TYPE.PRIVACY_KEY_UPDATE]: { ...CONTENT, isMissed: false, isPushed: false },
  [MSG_TYPE.ACCOUNT_SYNC]: { ...NOTICE, isAcknowledged: false },

  [INVITE_AUDIO]: { ...CALL, isPushed: true, invitesTo: 'audio' },
  [INVITE_VIDEO]: { ...CALL, isPushed: true, invitesTo: 'video' },
  [RINGING]: CALL,
  [ACCEPT]: CALL,
  [REJECT]: CALL,
  [BUSY]: CALL,
  [CANCEL]: CALL,
  // These two become lines in the conversation.
  [HANGUP]: { ...CALL, ownCopy: 'at once' },
  [MISSED]: { ...CALL, ownCopy: 'at once' },
  [GROUP_INVITE_AUDIO]: { ...MEETING, ownCopy: 'none', isPushed: true, invitesTo: 'audio' },
  [GROUP_INVITE_VIDEO]: { ...MEETING, ownCopy: 'none', isPushed: true, invitesTo: 'video' },
  [GROUP_REKEY]: MEETING,
  [GROUP_CTRL]: MEETING,
};

/** Newer apps send types that this one doesn't know. They count as something that people wrote. */
const UNKNOWN: MessageKind = { ...CONTENT, isPushed: false };

/** Without a type it is a text. */
export function messageKind(type: number = MSG_TYPE.MESSAGE): MessageKind {
  return Object.hasOwn(KINDS, type) ? KINDS[type as MessageType] : UNKNOWN;
}

/** Whether it acknowledges 1:1 messages, or those of a group on the group's own topic. */
export const isReceiptType = (type: number | undefined): boolean =>
  messageKind(type).taker === 'receipts';
