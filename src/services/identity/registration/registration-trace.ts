import { paymentTrace } from '@/services/http/payment-trace';

/** The ids under which a paid registration and its payment are logged together. */
export type PaymentFlow = { flowId: string; registrationId: string };

/** Returns a function that logs each stage. Free registrations have no `flow` and no log. */
export const traceOf = (flow?: PaymentFlow) => (stage: string, fields: object) => {
  if (!flow) return;
  const { flowId, registrationId } = flow;
  paymentTrace(flowId, stage, { registrationId, ...fields });
};
