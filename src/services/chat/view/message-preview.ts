import type { Translator } from '@/i18n/create-i18n';
import { t } from '@/i18n/i18n';
import { DIRECTION_MARKS } from '@/lib/direction-marks';
import type { ChatMessage, MeetingRecord } from '@/services/chat/chat-records';
import { parseContactCard, parseInviteCard } from '@/services/chat/codecs/cards';
import { type MediaFrame, parseMedia } from '@/services/chat/codecs/media-frame';
import { parseMention } from '@/services/chat/codecs/mentions';
import { parseReply } from '@/services/chat/codecs/reply';
import { isUnreadable } from '@/services/chat/codecs/unreadable';
import { personDisplayName } from '@/services/contacts/peer-profiles';
import { callRecordSummary } from './call-record-text';
import { meetingRecordSubtitle, meetingStartedText } from './meeting-view';
import {
  CONTACT_CARD_LABEL,
  INVITE_CARD_LABEL,
  MEDIA_LABEL,
  UNDECRYPTABLE_LABEL,
  UNREADABLE_LABEL,
} from './message-labels';

interface Digest {
  icon: MediaFrame['mediaType'] | null;
  text: string;
}

/** Summarises a message in one line. */
export function messageDigest(body: string): Digest {
  if (parseInviteCard(body)) return { icon: null, text: INVITE_CARD_LABEL };
  if (parseContactCard(body)) return { icon: null, text: CONTACT_CARD_LABEL };
  const media = parseMedia(body);
  if (media) return { icon: media.mediaType, text: mediaText(media) };
  if (isUnreadable(body)) return { icon: null, text: UNREADABLE_LABEL };
  return { icon: null, text: parseReply(body)?.text ?? parseMention(body)?.text ?? body };
}

function mediaText({ mediaType, caption, name, durationMs }: MediaFrame): string {
  if (caption) return caption;
  if (mediaType === 'file' && name) return name.replace(DIRECTION_MARKS, '');
  const label = MEDIA_LABEL[mediaType] ?? '';
  return mediaType === 'voice' ? label + voiceDurationSuffix(durationMs) : label;
}

export const voiceDurationSuffix = (ms: number | undefined): string =>
  ms && ms > 0 ? ` ${Math.round(ms / 1000)}″` : '';

export const messagePreviewText = (body: string): string => messageDigest(body).text;

const LABELS: readonly string[] = [
  ...Object.values(MEDIA_LABEL),
  CONTACT_CARD_LABEL,
  INVITE_CARD_LABEL,
  UNREADABLE_LABEL,
];

/**
 * Translates a message's summary if it is a label such as "Video". Replies always quote labels in
 * Chinese.
 */
export function shownDigest(digest: string, translate: Translator): string {
  const [label = '', duration = ''] = digest.split(/(?= \d+″$)/);
  return LABELS.includes(label) ? translate(label) + duration : digest;
}

export const messagePreviewIcon = ({ undecryptable, text }: ChatMessage): Digest['icon'] =>
  undecryptable ? null : messageDigest(text).icon;

export function messagePreview({
  undecryptable,
  call,
  meeting,
  fromMe,
  text,
}: ChatMessage): string {
  if (undecryptable) return UNDECRYPTABLE_LABEL;
  if (call) return callRecordSummary({ ...call, outgoing: fromMe });
  return meeting ? meetingRecordPreview(meeting) : messagePreviewText(text);
}

export function meetingRecordPreview(meeting: MeetingRecord): string {
  const hostName = personDisplayName(meeting.hostDid);
  return meeting.kind === 'started'
    ? meetingStartedText(hostName)
    : t('群会议已结束 · {sub}', { sub: meetingRecordSubtitle(meeting, hostName) });
}

/**
 * Whether the preview may be a person's own text, which must not be translated. Also true for
 * media, whose preview can be a caption, a file name or only a label.
 */
export const isUserMessagePreview = (message: ChatMessage): boolean => {
  const { system, undecryptable, call, meeting, text } = message;
  return !(
    system ||
    undecryptable ||
    call ||
    meeting ||
    parseInviteCard(text) ||
    parseContactCard(text) ||
    isUnreadable(text)
  );
};
