import { equals } from 'uint8arrays/equals';
import { logFailure } from '@/lib/errors';
import {
  type ClientFrame,
  ResultCode,
  type ServerFrame,
} from '@/services/wire/gen/signal-v1-meeting';
import { MeetingChannelError } from './meeting-error';
import {
  encodeClientFrame,
  hasOneMember,
  MAX_MEETING_FRAME_BYTES,
  requestKey,
} from './meeting-frames';
import { isRequestId } from './meeting-join';

export const REQUEST_TIMEOUT_MS = 10_000;
const MAX_OPERATIONS = 2048;

type AnswerKind = 'state' | 'pong' | 'result';

interface Pending {
  kind: AnswerKind;
  timer: ReturnType<typeof setTimeout>;
  resolve(frame: ServerFrame): void;
  reject(error: unknown): void;
}

interface RequestPorts {
  send(bytes: Uint8Array): void;
  /** Called if the connection seems broken. The outcome of pending requests is unknown then. */
  lose(reason: 'request timeout' | 'send failed'): void;
}

/**
 * Matches answers to requests. The server carries out each request id only once, so an operation
 * whose outcome is unknown may be sent again, but only with the same bytes.
 */
export function createMeetingRequests({ send, lose }: RequestPorts) {
  const pending = new Map<string, Pending>();
  const operations = new Map<string, Uint8Array>();

  function take(key: string): Pending | undefined {
    const request = pending.get(key);
    clearTimeout(request?.timer);
    pending.delete(key);
    return request;
  }

  function admit(key: string, bytes: Uint8Array, isOperation: boolean): void {
    const sent = operations.get(key);
    if (isOperation && sent && !equals(sent, bytes)) {
      const code = ResultCode.RESULT_CODE_REQUEST_CONFLICT;
      throw new MeetingChannelError(code, 'request id content changed');
    }
    if (pending.has(key)) {
      throw new MeetingChannelError(ResultCode.RESULT_CODE_IN_PROGRESS, 'request pending');
    }
    if (!isOperation || sent) return;
    if (operations.size >= MAX_OPERATIONS) {
      throw new MeetingChannelError(ResultCode.RESULT_CODE_OVERLOADED, 'meeting request capacity');
    }
    operations.set(key, bytes);
  }

  function wait(key: string, kind: AnswerKind): Promise<ServerFrame> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        const text = 'meeting request result unknown; sync before retry';
        take(key)?.reject(new MeetingChannelError('TIMEOUT', text));
        lose('request timeout');
      }, REQUEST_TIMEOUT_MS);
      pending.set(key, { kind, timer, resolve, reject });
    });
  }

  return {
    has: (requestId: Uint8Array): boolean => pending.has(requestKey(requestId)),

    /**
     * Sends a request and resolves with the answer. Fails with the server's code if that isn't
     * "OK".
     */
    async ask(command: Partial<ClientFrame>, instanceId: Uint8Array): Promise<ServerFrame> {
      const { signal, ctrl, leave, startInvite, refreshTicket, sync, ping, join } = command;
      if (join || !hasOneMember(command)) {
        throw new MeetingChannelError('PROTOCOL', 'invalid command');
      }
      const { operation } = signal ?? ctrl ?? leave ?? startInvite ?? refreshTicket ?? {};
      const { requestId } = operation ?? sync ?? ping ?? {};
      const isHere = !operation || equals(operation.instanceId, instanceId);
      if (!requestId || !isRequestId(requestId) || !isHere) {
        throw new MeetingChannelError('PROTOCOL', 'invalid operation identity');
      }
      const bytes = encodeClientFrame(command);
      if (bytes.length > MAX_MEETING_FRAME_BYTES) {
        throw new MeetingChannelError('PROTOCOL', 'meeting command too large');
      }

      const key = requestKey(requestId);
      admit(key, bytes, operation !== undefined);
      const answer = wait(key, sync ? 'state' : ping ? 'pong' : 'result');
      try {
        send(bytes);
      } catch (error) {
        logFailure('[meeting] command send failed')(error);
        lose('send failed');
      }
      return answer;
    },

    answer(requestId: Uint8Array, frame: ServerFrame): void {
      const key = requestKey(requestId);
      const kind = pending.get(key)?.kind;
      if (!kind) return;
      if (!frame[kind]) throw new Error('meeting response kind mismatch');

      const { code = ResultCode.RESULT_CODE_OK } = frame.result ?? {};
      const request = take(key);
      if (code === ResultCode.RESULT_CODE_OK) request?.resolve(frame);
      else request?.reject(new MeetingChannelError(code, `meeting result code=${code}`));
    },

    refuse: (requestId: Uint8Array, error: MeetingChannelError): void =>
      take(requestKey(requestId))?.reject(error),

    refuseAll(error: unknown): void {
      for (const key of [...pending.keys()]) take(key)?.reject(error);
    },

    forgetOperations: (): void => operations.clear(),
  };
}
