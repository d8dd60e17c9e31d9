/** What a relay message is. The numbers 18 to 30 belong to calls: see `call-signal`. */
export const MSG_TYPE = {
  /** Private groups send their texts and key requests without a type. */
  UNSPECIFIED: 0,
  /** A 1:1 message that opens a session with at least one device. */
  HELLO: 1,
  MESSAGE: 2,
  DELIVERED: 3,
  READ: 4,
  /** Another name for `GROUP_MESSAGE`. */
  TEXT: 5,
  GROUP_MESSAGE: 5,
  IMAGE: 6,
  VIDEO: 7,
  FILE: 8,
  VOICE: 9,
  REACTION: 10,
  INVITE_CARD: 11,
  /** Tells the own devices that this identity left a private group. */
  SYSTEM: 12,
  GROUP_KEY_DIST: 13,
  PRIVACY_KEY_UPDATE: 14,
  EDIT: 15,
  GROUP_KEY_REQ: 16,
  GROUP_READ: 17,
  /** Tells the own devices to fetch account data again. */
  ACCOUNT_SYNC: 31,
} as const;
