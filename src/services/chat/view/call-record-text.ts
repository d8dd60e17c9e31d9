import { t } from '@/i18n/i18n';
import { minutesAndSeconds } from '@/lib/talk-time';
import type { CallRecord } from '@/services/chat/chat-records';

interface FinishedCall extends Pick<CallRecord, 'result' | 'mediaType'> {
  durationMs?: number;
  outgoing: boolean;
}

type Description = [text: string, alert?: true];

const OTHER: Description = ['未接通'];

/**
 * The texts for each result. If there are two, the first is for the caller and the second for the
 * other side.
 */
const DESCRIPTIONS = new Map<CallRecord['result'], [Description, Description?]>([
  ['answered', [['通话时长 {duration}']]],
  ['missed', [['无人接听'], ['未接来电', true]]],
  [
    'rejected',
    [
      ['对方已拒绝', true],
      ['已拒接', true],
    ],
  ],
  ['canceled', [['已取消']]],
  ['busy', [['对方忙线未接通'], ['未接来电', true]]],
  ['answered_elsewhere', [['已在其他设备接听']]],
  ['failed', [['呼叫失败'], ['未接通']]],
]);

export function describeCallRecord({ result, durationMs = 0, outgoing }: FinishedCall): {
  title: string;
  alert: boolean;
} {
  const texts = DESCRIPTIONS.get(result) ?? [OTHER];
  const [outgoingText, incomingText = outgoingText] = texts;
  const [text, alert = false] = outgoing ? outgoingText : incomingText;
  const duration = minutesAndSeconds(Math.round(durationMs / 1000));
  return { title: t(text, { duration }), alert };
}

export const callRecordSummary = (call: FinishedCall): string =>
  `${t(call.mediaType === 'video' ? '视频通话' : '语音通话')} · ${describeCallRecord(call).title}`;
