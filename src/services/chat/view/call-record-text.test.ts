import { expect, test } from 'vitest';
import type { CallRecord } from '@/services/chat/chat-records';
import { callRecordSummary, describeCallRecord } from './call-record-text';

const call = (result: string, outgoing: boolean, durationMs?: number) => ({
  ...{ result: result as CallRecord['result'], mediaType: 'audio' as const, outgoing },
  ...(durationMs !== undefined && { durationMs }),
});

test.each([
  [call('answered', true, 900), '通话时长 00:01', false],
  [call('answered', false, 1500), '通话时长 00:02', false],
  [call('answered', false, 6_000_000), '通话时长 100:00', false],
  [call('missed', true), '无人接听', false],
  [call('missed', false), '未接来电', true],
  [call('rejected', true), '对方已拒绝', true],
  [call('rejected', false), '已拒接', true],
  [call('canceled', false), '已取消', false],
  [call('busy', true), '对方忙线未接通', false],
  [call('busy', false), '未接来电', true],
  [call('answered_elsewhere', false), '已在其他设备接听', false],
  [call('failed', true), '呼叫失败', false],
  [call('failed', false), '未接通', false],
  [call('', true), '未接通', false],
])('%o', (record, title, alert) => {
  expect(describeCallRecord(record)).toEqual({ title, alert });
  expect(callRecordSummary(record)).toBe(`语音通话 · ${title}`);
  expect(callRecordSummary({ ...record, mediaType: 'video' })).toBe(`视频通话 · ${title}`);
});
