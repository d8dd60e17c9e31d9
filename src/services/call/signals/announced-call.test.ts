import { expect, test } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import {
  type AnnouncedCall,
  isTrueOf,
  notificationData,
  readNotificationData,
} from './announced-call';

const [ANN, EVE] = ['a', 'e'].map((digit) => canonicalDid(digit.repeat(32))) as [Did, Did];

/** Eve's invite has the reference of a push that has named somebody or something else. */
test.each<[string, AnnouncedCall, boolean]>([
  ['Ann', { media: 'video', callerDid: ANN }, false],
  ['a group in which Eve is not', { media: 'video', callerDid: EVE, groupName: 'Walks' }, false],
  ['a voice call from Eve', { media: 'audio', callerDid: EVE }, false],
  ['a video call from Eve', { media: 'video', callerDid: EVE }, true],
  ['a video call from nobody', { media: 'video' }, true],
])('"accept" on the notification of %s answers a video call from Eve: %s', (_, said, expected) => {
  // The system may end the app before the user presses the notification.
  const kept = readNotificationData(notificationData(said));
  const call = { meetingId: 'm', media: 'video', callerDid: EVE } as const;
  expect(kept && isTrueOf(kept, call)).toBe(expected);
});
