import { classifyLightPushFailure } from './light-push-failure';

/** Whether a relay refused an invite because the callee doesn't accept calls from this user. */
export const isCallGateRejection = (error: unknown): boolean =>
  classifyLightPushFailure(error) === 'call-not-allowed';
