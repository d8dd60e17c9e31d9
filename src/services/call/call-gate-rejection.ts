import { classifyLightPushFailure } from './light-push-failure';

/** Whether a relay refused an invite because the callee doesn't take calls from this identity. */
export const isCallGateRejection = (error: unknown): boolean =>
  classifyLightPushFailure(error) === 'call-not-allowed';
