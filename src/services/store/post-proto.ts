import { coreTranslate } from '@/core/runtime';
import { isClockRejection } from '@/core/server-clock';
import { hasCode } from '@/lib/errors';
import { limitedText } from '@/lib/limited-text';
import { wait } from '@/lib/wait';
import { networkError, observeResponseClock, refusal, urlOf } from '@/services/http/json-client';
import { askForTime } from '@/services/http/named-servers';
import { paymentError, paymentTrace } from '@/services/http/payment-trace';
import { ServiceError } from '@/services/http/service-error';

const TIMEOUT_MS = 20_000;
const REPEAT_AFTER_MS = 300;
/**
 * Pauses before a request is repeated that the store has refused because it gets too many. Each may
 * take up to twice as long, because requests that come again together would be refused again. All
 * of them fit into the time limit: after a timeout, callers look for another store.
 */
const TOO_MANY_PAUSES_MS = [250, 500, 1000, 2000, 4000];

/**
 * HTTP codes of errors that soon pass. A proxy sends them while a server is starting or overloaded.
 */
const PASSING_STATUS = [502, 503, 504];

/** The ids that connect all log lines about the paid registration of one identity. */
export interface PaymentFlow {
  flowId: string;
  [field: string]: unknown;
}

let observeError: ((code: string) => void) | null = null;

/** Sets the one function that is called with the error code of every failed request. */
export function setServiceErrorObserver(observer?: ((code: string) => void) | null): void {
  observeError = observer ?? null;
}

/**
 * Sends a request to a store or a relay. Servers leave out fields that are empty or 0, so any field
 * of the answer may be missing. Every failure is a `ServiceError`. With `retry`, the same body may
 * be sent several times. If the server refuses the time of a signed request, the app's clock is
 * corrected before this fails, so that the caller can sign it again.
 */
export async function postProto<Reply extends object>(
  baseUrl: string,
  path: string,
  body: object,
  timeoutMs = TIMEOUT_MS,
  signal?: AbortSignal,
  payment?: PaymentFlow,
  retry = true,
): Promise<Partial<Reply>> {
  const trace = (stage: string, fields?: object) =>
    payment && paymentTrace(payment.flowId, stage, { ...payment, path, baseUrl, ...fields });

  trace('store.request');
  try {
    const reply = await ask(baseUrl, path, body, { timeoutMs, signal, retry });
    trace('store.reply');
    return reply as Partial<Reply>;
  } catch (error) {
    trace('store.failure', paymentError(error));
    if (error instanceof ServiceError) observeError?.(error.code);
    if (isClockRejection(error)) await askForTime();
    throw error;
  }
}

interface Limits {
  timeoutMs: number;
  signal: AbortSignal | undefined;
  retry: boolean;
}

/**
 * Sends a request and reads its answer. The time limit covers both, because other tasks may wait
 * for the caller.
 */
async function ask(
  baseUrl: string,
  path: string,
  body: object,
  { timeoutMs, signal, retry }: Limits,
): Promise<object> {
  const url = urlOf(baseUrl, path);
  const text = JSON.stringify(body);
  const end = new AbortController();
  const abort = () => end.abort();
  const timer = setTimeout(abort, timeoutMs);
  signal?.addEventListener('abort', abort);
  if (signal?.aborted) abort();
  // Whoever passes a `signal` asks several servers, and the next one may have time at once.
  const send = retry && !signal ? postPatiently : post;

  try {
    return await send(url, text, end.signal).catch(async (error) => {
      if (!retry || end.signal.aborted || !mayPass(error)) throw error;
      await wait(REPEAT_AFTER_MS, end.signal);
      return send(url, text, end.signal);
    });
  } catch (error) {
    if (signal?.aborted) throw new ServiceError('ERR_ABORTED', 'The request was given up');
    if (end.signal.aborted) throw new ServiceError('ERR_TIMEOUT', coreTranslate()('请求超时'));
    throw error;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}

/** Sends a request, and again after each pause while the store says that it gets too many. */
async function postPatiently(
  url: string,
  body: string,
  signal: AbortSignal,
  [pauseMs, ...later] = TOO_MANY_PAUSES_MS,
): Promise<object> {
  return post(url, body, signal).catch(async (error) => {
    if (error.status !== 429 || pauseMs === undefined) throw error;
    await wait(pauseMs * (1 + Math.random()), signal);
    return postPatiently(url, body, signal, later);
  });
}

async function post(url: string, body: string, signal: AbortSignal): Promise<object> {
  const sentAt = Date.now();
  const headers = { 'Content-Type': 'application/json', Accept: 'application/json' };
  const response = await fetch(url, { method: 'POST', headers, body, signal }).catch((error) => {
    throw networkError(error);
  });
  observeResponseClock(url, response, sentAt);

  const reply = await limitedText(response)
    .then((text) => JSON.parse(text))
    .catch((error) => {
      if (hasCode(error, 'ERR_ANSWER_TOO_LONG')) {
        throw new ServiceError(error.code, error.message, response.status);
      }
      return null;
    });
  if (!response.ok) throw refusal(response.status, Object(reply).error ?? reply);
  // The answer broke off, or it didn't come from the server, but for example from the sign-in page
  // of a wireless network.
  if (!(reply instanceof Object)) throw networkError(undefined, response.status);
  return reply;
}

const mayPass = ({ status }: ServiceError): boolean =>
  status === undefined || PASSING_STATUS.includes(status);
