import { serverTimeNow } from '@/core/server-clock';
import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { logFailure, messageOf } from '@/lib/errors';
import type { CallEvent, createCallEventIngress } from '@/services/call/signals/call-event-ingress';
import type { InboundCallSignal } from '@/services/call/signals/signaling-client';

/**
 * Handles a call signal. `notificationRef` is the reference by which a push names the signal's
 * message.
 */
export type CallEventHandler = (
  signal: InboundCallSignal & { notificationRef: string },
) => Promise<void>;

type Ingress = Pick<ReturnType<typeof createCallEventIngress>, 'accept' | 'bind' | 'flush'>;

/** A message reference in hex begins with these bytes. The id of the sending device follows. */
const REF_HEAD = '0a10';

/**
 * Hands call signals to the code for calls and meetings. Signals that arrive before that code is
 * ready wait for it.
 */
export function createCallSignalIntake(ingress: Ingress) {
  let callSignalHandler: CallEventHandler | null = null;
  let meetingDirectHandler: CallEventHandler | null = null;

  function handlerFor({ signal }: CallEvent): CallEventHandler | null {
    const isForMeeting = signal.type === 'call.group_invite' || signal.type === 'call.group_rekey';
    return isForMeeting ? meetingDirectHandler : callSignalHandler;
  }

  ingress.bind({
    accepts: (event) => handlerFor(event) !== null,
    async consume(event) {
      const handle = handlerFor(event);
      if (!handle) throw new Error(`[call-ingress] handler disappeared for ${event.signal.type}`);
      await handle({ ...event.signal, notificationRef: event.ref });
    },
  });

  /** Hands over the signals that have waited for the code that handles them. */
  function handOver(): void {
    ingress.flush().catch(logFailure('[call-ingress] flush failed:'));
  }

  return {
    /**
     * Hands a call signal to the code for calls and meetings. If the signal has to wait for that
     * code, this fails, so that its message also stays in the journal.
     */
    async takeSignal(signal: InboundCallSignal, context: Omit<CallEvent, 'signal'>): Promise<void> {
      const { ref, source, receivedAt } = context;
      const about = { type: signal.type, src: source, ref: callTag(ref) };
      const result = await ingress.accept({ ...context, signal }).catch((error) => {
        const ctx = { ...about, err: messageOf(error).slice(0, 160) };
        pushLog('call', 'warn', 'ingress threw', { ctx });
        throw error;
      });
      pushLog('call', 'info', 'ingress', {
        ctx: {
          ...about,
          mid: callTag(signal.signal.meetingId),
          self: signal.fromSelf,
          dev: ref.startsWith(REF_HEAD) ? ref.slice(4, 16) : '-',
          result,
          ageMs: serverTimeNow() - receivedAt,
        },
      });
      if (result === 'buffered') {
        throw new Error('[call-ingress] domain runtime is not bound yet');
      }
    },

    setCallSignalHandler(handler: CallEventHandler | null): void {
      callSignalHandler = handler;
      if (handler) handOver();
    },
    /** Sets the function that takes invites to group meetings and their media keys. */
    setMeetingDirectHandler(handler: CallEventHandler | null): void {
      meetingDirectHandler = handler;
      if (handler) handOver();
    },
  };
}
