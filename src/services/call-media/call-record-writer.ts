import type { Did } from '@/lib/did';
import type { CallEndRecord } from '@/services/call/manager/call-manager-types';
import type { TerminalObservation } from '@/services/chat/call-terminal';
import type { CallRecordEntry } from '@/services/chat/call-timeline';
import { callRecordSummary } from '@/services/chat/view/call-record-text';

interface CallRecordWriterPorts {
  appendCallRecord(peer: Did, entry: CallRecordEntry): Promise<void>;
}

export type WriteCallRecord = ReturnType<typeof createCallRecordWriter>;

/** Puts a call that has ended into the conversation with the other side. */
export const createCallRecordWriter =
  ({ appendCallRecord }: CallRecordWriterPorts) =>
  (record: CallEndRecord, observation?: TerminalObservation, accountDid?: Did): Promise<void> => {
    const { peerDid, direction, durationMs = 0, ...rest } = record;
    const call = { ...rest, durationMs, outgoing: direction === 'outgoing' };
    return appendCallRecord(peerDid, {
      ...call,
      ...(observation && { observation }),
      ...(accountDid && { accountDid }),
      text: callRecordSummary(call),
    });
  };
