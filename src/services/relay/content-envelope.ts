/**
 * The content of a reaction or an edit, encrypted inside a relay message. The fields for other
 * kinds of content aren't used. Peers keep old messages, so a field number must never change its
 * meaning.
 */

import { displayTime } from '@/services/chat/display-time';
import { type LinkPreview, receivedPreview } from '@/services/chat/link-preview';
import { b64ToBytes, bytesToB64 } from '@/services/store/bytes';
import {
  bytes,
  explicit,
  nested,
  optional,
  type RecordCodec,
  type RecordOf,
  recordCodec,
  text,
  uint,
} from '@/services/wire/record-codec';
import { hlcRecord, messageIdRecord } from '@/services/wire/relay-codec';

export interface EnvMedia {
  ck: Uint8Array;
  nonce: Uint8Array;
  sha256: string;
  size: number;
  mediaType: number;
  name?: string;
  durationMs?: number;
  waveform?: Uint8Array;
  thumb?: EnvMedia;
}

const media: RecordCodec<EnvMedia> = recordCodec<EnvMedia>({
  ck: bytes(1),
  nonce: bytes(2),
  sha256: text(3),
  size: uint(4),
  mediaType: uint(5),
  name: optional(text(6)),
  durationMs: optional(uint(7)),
  waveform: optional(bytes(8)),
  thumb: nested(9, {
    encode: (thumb) => media.encode(thumb),
    read: (reader) => media.read(reader),
  }),
});

const quote = recordCodec({
  targetMsgId: bytes(1),
  senderDid: bytes(2),
  digest: text(3),
});

const reaction = recordCodec({
  /**
   * Names the message that the reaction is for, in UTF-8: its sender's device or signing key, ":"
   * and `seq`.
   */
  targetMsgId: bytes(1),
  /** Who has reacted. Empty in private groups, where members don't know each other's identities. */
  reactorDid: bytes(2),
  emoji: text(3),
  /** 2 removes the reaction, any other number adds it. */
  op: uint(4),
  hlc: nested(5, hlcRecord),
});

const invite = recordCodec({
  groupId: bytes(1),
  /** Name and size of the group when the invite was made. */
  snapshotName: text(3),
  snapshotMemberCount: uint(4),
  ver: uint(5),
  link: optional(text(6)),
});

const previewImage = recordCodec({
  ck: bytes(1),
  nonce: bytes(2),
  sha256: text(3),
  size: uint(4),
});

const preview = recordCodec({
  url: text(1),
  title: optional(text(2)),
  desc: optional(text(3)),
  siteName: optional(text(4)),
  image: nested(5, previewImage),
  w: optional(uint(6)),
  h: optional(uint(7)),
});
type EnvPreview = RecordOf<typeof preview>;

const envelope = recordCodec({
  /** One of `MSG_TYPE`. */
  msgType: uint(1),
  bodyInline: optional(text(2)),
  media: nested(3, media),
  /** The message that the reaction or edit is for. */
  anchorMsgId: nested(4, messageIdRecord),
  quote: nested(5, quote),
  /** The id of the message that was forwarded. */
  fwdOf: optional(bytes(6)),
  reaction: nested(7, reaction),
  invite: nested(8, invite),
  linkPreview: nested(9, preview),
  /** The code of the language that the text was translated from. */
  translatedFrom: optional(text(10)),
  /**
   * When an edit was made, in milliseconds. It may be sent much later. Of two edits, the later one
   * counts. 0 stands for a text that was never edited.
   */
  editedAt: explicit(uint(11)),
});
export type ContentEnvelope = RecordOf<typeof envelope>;

/** `decodeEnvelope` throws an error if its input is damaged. */
export const { encode: encodeEnvelope, decode: decodeEnvelope } = envelope;
export const { encode: encMedia, decode: decMedia } = media;

/**
 * An edit that claims to be from this time or later gets the time of the message that brought it.
 * Otherwise no later edit could ever replace its text.
 */
const TIME_END = 2 ** 48;

/**
 * The time that decides which of two edits counts. All devices must compute the same one. Older
 * apps don't send the time of the edit.
 */
export const editTimeOf = (
  { editedAt }: ContentEnvelope,
  message: Parameters<typeof displayTime>[0],
): number => (editedAt !== undefined && editedAt < TIME_END ? editedAt : displayTime(message));

export function toEnvPreview({ url, image, ...details }: LinkPreview): EnvPreview {
  return {
    url,
    ...filled(details),
    ...(image && {
      image: { ...image, ck: b64ToBytes(image.ck), nonce: b64ToBytes(image.nonce) },
    }),
  };
}

export const fromEnvPreview = (received: EnvPreview | undefined): LinkPreview | undefined =>
  receivedPreview({
    ...received,
    image: received?.image && {
      ...received.image,
      ck: bytesToB64(received.image.ck),
      nonce: bytesToB64(received.image.nonce),
    },
  });

type PreviewDetails = Omit<LinkPreview, 'url' | 'image'>;

function filled({ title, desc, siteName, w, h }: PreviewDetails): PreviewDetails {
  return {
    ...(title && { title }),
    ...(desc && { desc }),
    ...(siteName && { siteName }),
    ...(w && { w }),
    ...(h && { h }),
  };
}
