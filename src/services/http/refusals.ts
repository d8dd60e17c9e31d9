import type { ServiceError } from './service-error';

const PASSING_CODES = ['ERR_TIMEOUT', 'ERR_NETWORK', 'ERR_SERVER', 'ERR_RATE_LIMITED'];

const partsOf = (error: unknown) => Object(error) as Partial<ServiceError>;

/**
 * Like `logFailure`, but also logs the code and status with which the server refused the request.
 */
export function logRefusal(text: string, details?: object) {
  return (error: unknown): undefined => {
    const { code, status, message } = partsOf(error);
    console.warn(text, { ...details, code, status, message });
  };
}

/** Whether a write was refused because the server has a newer version of the record. */
export function isStaleVersion(error: unknown): boolean {
  const { code = '', status } = partsOf(error);
  return status === 412 || code === 'ERR_STALE_VERSION' || code === 'FAILED_PRECONDITION';
}

/**
 * Whether the server could not be reached, was overloaded or had an internal error. The same
 * request may succeed later.
 */
export function isPassing(error: unknown): boolean {
  const { code = '', status = 0 } = partsOf(error);
  return PASSING_CODES.includes(code) || status === 429 || status >= 500;
}
