import type { ServiceError } from './service-error';

const PASSING_CODES = ['ERR_TIMEOUT', 'ERR_NETWORK', 'ERR_SERVER', 'ERR_RATE_LIMITED'];

const partsOf = (error: unknown) => Object(error) as Partial<ServiceError>;

/** Like `logFailure`, for requests: how a server refuses says more than its text. */
export function logRefusal(text: string, details?: object) {
  return (error: unknown): undefined => {
    const { code, status, message } = partsOf(error);
    console.warn(text, { ...details, code, status, message });
  };
}

/** Whether the server holds a newer record than the one that a write was based on. */
export function isStaleVersion(error: unknown): boolean {
  const { code = '', status } = partsOf(error);
  return status === 412 || code === 'ERR_STALE_VERSION' || code === 'FAILED_PRECONDITION';
}

/** Whether the server couldn't be reached or had no time. The same request may well succeed later. */
export function isPassing(error: unknown): boolean {
  const { code = '', status = 0 } = partsOf(error);
  return PASSING_CODES.includes(code) || status === 429 || status >= 500;
}
