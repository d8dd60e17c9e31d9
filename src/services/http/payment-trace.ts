import { coreLog } from '@/core/runtime';
import { serverTimeNow } from '@/core/server-time';

let flows = 0;

/** Joins the traces of one payment. */
export function newPaymentFlowId(): string {
  flows += 1;
  return `pay-${serverTimeNow().toString(36)}-${flows}`;
}

export function paymentTrace(flowId: string, stage: string, fields: object = {}): void {
  coreLog().trace('wallet.payment', { ...fields, flowId, stage, diagnosticVersion: 1 });
}

/** What a trace may say about an error: never its message, which may hold addresses and amounts. */
export function paymentError(error: unknown) {
  const { name, code, status, traceId } = Object(error) as Record<string, unknown>;
  return {
    errorName: typeof name === 'string' ? name.slice(0, 80) : 'UnknownError',
    ...(typeof code === 'string' && { code: code.slice(0, 120) }),
    ...(typeof status === 'number' && { status }),
    ...(typeof traceId === 'string' && { serverTraceId: traceId.slice(0, 160) }),
  };
}
