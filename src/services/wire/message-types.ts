/** The types of relay messages. `message-kinds` says how each is treated. */
export const MSG_TYPE = {
  /** Private groups send their texts and key requests without a type. */
  UNSPECIFIED: 0,
  /** A 1:1 message that begins a session with at least one device. */
  HELLO: 1,
  MESSAGE: 2,
  DELIVERED: 3,
  READ: 4,
  /** Another name for `GROUP_MESSAGE`. */
  TEXT: 5,
  GROUP_MESSAGE: 5,
  // This app sends pictures, videos, files, voice notes and invites as texts. It only receives
  // IMAGE, VIDEO, FILE, VOICE and INVITE_CARD, and shows them like texts.
  IMAGE: 6,
  VIDEO: 7,
  FILE: 8,
  VOICE: 9,
  REACTION: 10,
  INVITE_CARD: 11,
  /** Tells the user's other devices that the user has left a group. */
  SYSTEM: 12,
  GROUP_KEY_DIST: 13,
  PRIVACY_KEY_UPDATE: 14,
  EDIT: 15,
  GROUP_KEY_REQ: 16,
  GROUP_READ: 17,
  /**
   * Tells the user's other devices to fetch account data again, or that this one has just signed
   * in.
   */
  ACCOUNT_SYNC: 31,
} as const;

/** The signals of 1:1 calls. */
export const CALL_MSG_TYPE = {
  INVITE_AUDIO: 18,
  INVITE_VIDEO: 19,
  RINGING: 20,
  ACCEPT: 21,
  REJECT: 22,
  BUSY: 23,
  CANCEL: 24,
  HANGUP: 25,
  MISSED: 26,
} as const;

/** The signals of group meetings. */
export const CALL_GROUP_MSG_TYPE = {
  GROUP_INVITE_AUDIO: 27,
  GROUP_INVITE_VIDEO: 28,
  GROUP_REKEY: 29,
  GROUP_CTRL: 30,
} as const;

type ValueOf<Table> = Table[keyof Table];

export type CallMessageType = ValueOf<typeof CALL_MSG_TYPE> | ValueOf<typeof CALL_GROUP_MSG_TYPE>;
export type MessageType = ValueOf<typeof MSG_TYPE> | CallMessageType;
