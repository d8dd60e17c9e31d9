import { expect, test, vi } from 'vitest';
import { createCallRecordWriter } from './call-record-writer';

test('a missed call stands in the conversation of whoever called', async () => {
  const appendCallRecord = vi.fn(async () => {});
  const write = createCallRecordWriter({ appendCallRecord });
  const call = { meetingId: 'm', ts: 9, mediaType: 'video', result: 'missed' } as const;
  await write({ ...call, peerDid: 'ben', direction: 'incoming' });
  expect(appendCallRecord).toHaveBeenCalledWith('ben', {
    ...{ ...call, durationMs: 0, outgoing: false, text: '视频通话 · 未接来电' },
  });
});
