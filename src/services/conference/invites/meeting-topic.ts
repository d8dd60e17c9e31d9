import { isMeetingId } from '@/services/meeting/meeting-join';

// Where a meeting is published on the relays: its id, with these around it.

export const MEETING_TOPIC_PREFIX = '/quenda/meeting/';
export const MEETING_TOPIC_SUFFIX = '/proto';

/** Fails for what is no meeting id: a relay refuses such a topic without a word. */
export function meetingTopic(meetingId: string): string {
  if (!isMeetingId(meetingId)) {
    const found = `(需 22 位 base64url):${JSON.stringify(meetingId)}`;
    const reason = '拼出畸形 topic 会被 relay 拒且客户端收不到任何错误,故此处直接抛。';
    throw new Error(`[meeting-topic] meetingId 形式非法${found}。${reason}`);
  }
  return MEETING_TOPIC_PREFIX + meetingId + MEETING_TOPIC_SUFFIX;
}

/** Looks only at how it begins. */
export const isMeetingTopic = (topic: string): boolean => topic.startsWith(MEETING_TOPIC_PREFIX);

export function meetingIdFromTopic(topic: string): string | undefined {
  if (!isMeetingTopic(topic) || !topic.endsWith(MEETING_TOPIC_SUFFIX)) return undefined;
  const meetingId = topic.slice(MEETING_TOPIC_PREFIX.length, -MEETING_TOPIC_SUFFIX.length);
  return isMeetingId(meetingId) ? meetingId : undefined;
}
