import type { ServiceError } from './service-error';

/** Like `logFailure`, for requests: how a server refuses says more than its text. */
export function logRefusal(text: string, details?: object) {
  return (error: unknown): undefined => {
    const { code, status, message } = Object(error) as Partial<ServiceError>;
    console.warn(text, { ...details, code, status, message });
  };
}
