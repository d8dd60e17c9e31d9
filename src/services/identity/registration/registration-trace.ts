import { paymentTrace } from '@/services/http/payment-trace';

/** A registration that is paid for is traced, together with its payment. */
export type PaymentFlow = { flowId: string; registrationId: string };

/** Writes nothing for a registration that costs nothing. */
export const traceOf = (flow?: PaymentFlow) => (stage: string, fields: object) => {
  if (!flow) return;
  const { flowId, registrationId } = flow;
  paymentTrace(flowId, stage, { registrationId, ...fields });
};
