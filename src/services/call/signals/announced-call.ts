import { bodyOf, type Did } from '@/lib/did';
import { receivedDid, receivedText } from '@/lib/received-values';

/** What a notification has told the user about a call. */
export interface AnnouncedCall {
  media: 'audio' | 'video';
  /** Missing if the notification's push named nobody. */
  callerDid?: Did | undefined;
  /** The name of the group whose meeting the user is invited to. */
  groupName?: string | undefined;
}

/** A call or an invite to a meeting. Its encrypted message proves who has sent it. */
export interface ArrivedCall extends AnnouncedCall {
  meetingId: string;
  callerDid: Did;
}

/**
 * Whether a notification has told the truth about this call. Anyone can send a push in a contact's
 * name, and give the call that follows the same reference. So an answer to a notification only
 * counts for a call from the person and group that it has named, and a voice call turns on no
 * camera.
 */
export const isTrueOf = (said: AnnouncedCall, call: ArrivedCall): boolean =>
  (!said.callerDid || bodyOf(said.callerDid) === bodyOf(call.callerDid)) &&
  (!said.groupName || said.groupName === call.groupName) &&
  (said.media === 'video' || call.media === 'audio');

/** The texts that the phone keeps with the notification, and returns when the user presses it. */
export const notificationData = (said: AnnouncedCall): Record<string, string> => ({
  media: said.media,
  ...(said.callerDid && { callerDid: said.callerDid }),
  ...(said.groupName && { groupName: said.groupName }),
});

/** Reads what `notificationData` has written. Null for the notification of an older version. */
export function readNotificationData(data: Record<string, unknown> = {}): AnnouncedCall | null {
  const { media } = data;
  if (media !== 'audio' && media !== 'video') return null;
  const [callerDid, groupName] = [receivedDid(data.callerDid), receivedText(data.groupName)];
  return { media, callerDid, groupName };
}
