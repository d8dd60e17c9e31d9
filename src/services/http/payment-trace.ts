import { coreLog } from '@/core/runtime';
import { serverTimeNow } from '@/core/server-clock';

let flows = 0;

/** Creates the id that all log lines about one payment share. */
export function newPaymentFlowId(): string {
  flows += 1;
  return `pay-${serverTimeNow().toString(36)}-${flows}`;
}

export function paymentTrace(flowId: string, stage: string, fields: object = {}): void {
  coreLog().trace('wallet.payment', { ...fields, flowId, stage, diagnosticVersion: 1 });
}

/** Describes an error for the log without its message, which may contain addresses and amounts. */
export function paymentError(error: unknown) {
  const { name, code, status, traceId } = Object(error) as Record<string, unknown>;
  return {
    errorName: typeof name === 'string' ? name.slice(0, 80) : 'UnknownError',
    ...(typeof code === 'string' && { code: code.slice(0, 120) }),
    ...(typeof status === 'number' && { status }),
    ...(typeof traceId === 'string' && { serverTraceId: traceId.slice(0, 160) }),
  };
}
