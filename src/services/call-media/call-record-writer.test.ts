import { expect, test, vi } from 'vitest';
import { didNamed } from '../../../test/did-named';
import { createCallRecordWriter } from './call-record-writer';

const BEN = didNamed('ben');

test('a missed call stands in the conversation of whoever called', async () => {
  const appendCallRecord = vi.fn(async () => {});
  const write = createCallRecordWriter({ appendCallRecord });
  const call = { meetingId: 'm', ts: 9, mediaType: 'video', result: 'missed' } as const;
  await write({ ...call, peerDid: BEN, direction: 'incoming' });
  expect(appendCallRecord).toHaveBeenCalledWith(BEN, {
    ...{ ...call, durationMs: 0, outgoing: false, text: '视频通话 · 未接来电' },
  });
});
