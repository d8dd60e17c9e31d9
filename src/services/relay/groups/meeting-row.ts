import type { MeetingRecord } from '@/services/chat/chat-records';
import { meetingRecordPreview } from '@/services/chat/view/message-preview';

/**
 * The row that shows a meeting among the messages of its group. Screens draw it from the record.
 */
export const meetingRow = <Place extends object>(place: Place, meeting: MeetingRecord) => ({
  ...place,
  text: meetingRecordPreview({ ...meeting, kind: 'ended' }),
  meeting,
});
