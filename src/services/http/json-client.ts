import { coreTranslate } from '@/core/runtime';
import { observeServerDate } from '@/core/server-clock';
import { limitedText } from '@/lib/limited-text';
import { addNetMs } from './net-time';
import { ServiceError } from './service-error';

/** How long to wait until an answer begins, if the caller sets no limit. */
const TIMEOUT_MS = 12_000;
/** Time limit for the body then. A server could otherwise send single bytes forever. */
const BODY_MS = 20_000;

type QueryValue = string | number | boolean | null | undefined;

interface RequestOptions {
  /** Limits the whole answer. */
  timeoutMs?: number;
}

/** Returns the parsed body of a successful reply, or undefined if it is empty or not JSON. */
export async function httpGetJson(
  baseUrl: string | undefined,
  path: string,
  { query = {}, timeoutMs }: RequestOptions & { query?: Record<string, QueryValue> } = {},
): Promise<unknown> {
  const url = urlOf(baseUrl, path) + queryOf(query);
  const init = { method: 'GET', headers: { Accept: 'application/json' } };
  const { response, body } = await exchange(url, init, timeoutMs, () => '请求超时');
  if (response.ok) return body;
  throw refusal(response.status, member(body, 'error') ?? body);
}

/**
 * Posts a value as JSON and returns the parsed reply, like `httpGetJson`. If the server describes
 * an error with a plain string, that string becomes the message of the thrown error.
 */
export async function httpPostJson(
  baseUrl: string | undefined,
  path: string,
  value: unknown,
  { timeoutMs }: RequestOptions = {},
): Promise<unknown> {
  const url = urlOf(baseUrl, path);
  const headers = { 'Content-Type': 'application/json', Accept: 'application/json' };
  const init = { method: 'POST', headers, body: JSON.stringify(value) };
  const { response, body } = await exchange(url, init, timeoutMs, () =>
    coreTranslate()('请求超时（出证明较慢，可重试或增大超时）'),
  );
  if (response.ok) return body;

  const error = member(body, 'error') ?? body;
  throw refusal(response.status, typeof error === 'string' ? { message: error } : error);
}

/** Passes the time of a reply to the server clock. */
export function observeResponseClock(
  url: string,
  reply: { headers: { get(name: string): string | null } },
  sentAt: number,
): void {
  try {
    observeServerDate(url, reply.headers.get('date'), sentAt, Date.now());
  } catch {
    // The reply's date only helps to correct the app's clock, so an error here must not make the
    // request fail.
  }
}

export function urlOf(baseUrl: string | undefined, path: string): string {
  if (!baseUrl) {
    throw new ServiceError('ERR_NETWORK', '服务地址未配置（检查 config 中的 *_BASE_URL）');
  }
  return baseUrl.replace(/\/$/, '') + (path.startsWith('/') ? path : `/${path}`);
}

function queryOf(query: Record<string, QueryValue>): string {
  const pairs = Object.entries(query)
    .filter(([, value]) => value !== undefined && value !== null && value !== '')
    .map(([name, value]) => `${encodeURIComponent(name)}=${encodeURIComponent(String(value))}`);
  return pairs.length > 0 ? `?${pairs.join('&')}` : '';
}

async function exchange(
  url: string,
  init: RequestInit,
  timeoutMs: number | undefined,
  timeoutText: () => string,
) {
  const end = new AbortController();
  const { signal } = end;
  let timer = setTimeout(() => end.abort(), timeoutMs ?? TIMEOUT_MS);
  const sentAt = Date.now();
  try {
    const response = await fetch(url, { ...init, signal }).finally(() =>
      addNetMs(Date.now() - sentAt),
    );
    observeResponseClock(url, response, sentAt);
    if (timeoutMs === undefined) {
      clearTimeout(timer);
      timer = setTimeout(() => end.abort(), BODY_MS);
    }
    return { response, body: parse(await limitedText(response)) };
  } catch (error) {
    throw signal.aborted ? new ServiceError('ERR_TIMEOUT', timeoutText()) : networkError(error);
  } finally {
    clearTimeout(timer);
  }
}

/** Creates an error with the app's own text. The original error is kept as its cause. */
export function networkError(cause: unknown, status?: number): ServiceError {
  const error = new ServiceError('ERR_NETWORK', coreTranslate()('网络请求失败'), status);
  return Object.assign(error, { cause });
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/**
 * Creates the error for a request that the server has refused. `error` is the server's description
 * of the reason.
 */
export function refusal(status: number, error: unknown): ServiceError {
  return new ServiceError(
    textMember(error, 'code') ?? codeOf(status),
    textMember(error, 'message') ?? `HTTP ${status}`,
    status,
    textMember(error, 'trace_id'),
  );
}

function codeOf(status: number): string {
  if (status === 429) return 'ERR_RATE_LIMITED';
  return status >= 500 ? 'ERR_SERVER' : 'ERR_BAD_REQUEST';
}

const member = (value: unknown, name: string): unknown =>
  (value as Record<string, unknown> | null | undefined)?.[name];

function textMember(value: unknown, name: string): string | undefined {
  const text = member(value, name);
  return typeof text === 'string' && text !== '' ? text : undefined;
}
