import { trace } from '@/diagnostics/app-log';
import type { LogBundle, LogUploadPort } from '@/diagnostics/log-sink';
import { messageOf } from '@/lib/errors';
import { growingPause } from '@/lib/wait';
import { signedHeaders, UPLOAD_PATH, type UploadIdentity, ulid } from './upload-request';

/** The highest number of uploads per day. Logs that contain crashes are sent even beyond it. */
export const UPLOAD_DAY_MAX = 10;
export const UPLOAD_DAY_BYTES = 20 * 1024 * 1024;
export const UPLOAD_BACKOFF_BASE_MS = 60_000;
export const UPLOAD_BACKOFF_MAX_MS = 6 * 3_600_000;
export const UPLOAD_STATE_KEY = 'errlog.upload.v1';

const ERROR_MAX = 300;

export interface ErrorUploadState {
  /** The time of the last line that the server has received. */
  cursorT: number;
  /** The UTC day that `count` and `bytes` belong to. */
  day: string;
  count: number;
  bytes: number;
  /** The number of failed uploads since the last success. */
  failures: number;
  backoffUntil: number;
}

const FRESH: ErrorUploadState = {
  cursorT: 0,
  day: '',
  count: 0,
  bytes: 0,
  failures: 0,
  backoffUntil: 0,
};

export type UploadResult =
  | 'off'
  | 'disabled'
  | 'backoff'
  | 'no-identity'
  | 'nothing'
  | 'quota'
  | 'ok'
  | 'duplicate'
  | 'retry'
  | 'rejected'
  | 'error';

export interface ErrorUploadPorts {
  baseUrl: string;
  /** Null if this platform keeps no log. */
  port: LogUploadPort | null;
  identity(): Promise<UploadIdentity | null>;
  enabled(): Promise<boolean>;
  store: {
    get(key: string): Promise<string | null>;
    set(key: string, text: string): Promise<void>;
  };
  profile: 'prod' | 'test';
  now(): number;
  random(length: number): Uint8Array;
}

let running: Promise<UploadResult> | null = null;

/**
 * Sends the log lines since the last upload. Never fails. Calls during an upload share its result.
 */
export function runUpload(ports: ErrorUploadPorts, reason: string): Promise<UploadResult> {
  running ??= attempt(ports, reason)
    .catch((error): UploadResult => {
      report({ res: 'error', reason, err: shortMessage(error) });
      return 'error';
    })
    .finally(() => {
      running = null;
    });
  return running;
}

async function attempt(ports: ErrorUploadPorts, reason: string): Promise<UploadResult> {
  const { baseUrl, port } = ports;
  if (!baseUrl || !port) return 'off';
  if (!(await ports.enabled())) return 'disabled';

  const now = ports.now();
  const state = rollDay(await loadState(ports.store), now);
  if (now < state.backoffUntil) return 'backoff';
  const identity = await ports.identity();
  if (!identity) {
    report({ res: 'no-identity', reason });
    return 'no-identity';
  }

  const id = ulid(now, ports.random(10));
  const bundle = await port.build({
    sinceT: state.cursorT,
    onlyIfEvent: true,
    manifest: {
      upload_id: id,
      did: identity.did,
      device_id: identity.deviceId,
      reason,
      profile: ports.profile,
      build_id: '',
      sessions: 0,
    },
  });
  if (!bundle) return 'nothing';
  if (isOverQuota(state, bundle)) {
    await port.discard(bundle.path).catch(() => {});
    const { count, bytes } = state;
    const crash = bundle.crashes > 0;
    report({ res: 'quota', reason, count, bytes, size: bundle.size, crash });
    return 'quota';
  }

  const headers = signedHeaders(identity, String(now), id, bundle.sha256);
  const answer = await send(ports, port, bundle, headers);
  const next = stateAfter(state, answer.status, bundle, now);
  await ports.store.set(UPLOAD_STATE_KEY, JSON.stringify(next));

  const res = resultOf(answer.status);
  const { size, lines, errors, crashes, truncated } = bundle;
  const facts = { size, lines, errors, crashes, truncated, anon: identity.did === null };
  const failure = isAccepted(answer.status)
    ? {}
    : { err: answer.err, waitMs: backoffMs(answer.status, next.failures) };
  report({ res, reason, id, st: answer.status, ms: answer.ms, ...facts, ...failure });
  return res;
}

/**
 * Uploads the packed log and then deletes it, even after an error. The result's `status` is 0 if
 * the server couldn't be reached.
 */
async function send(
  { baseUrl, now }: ErrorUploadPorts,
  port: LogUploadPort,
  { path }: LogBundle,
  headers: Record<string, string>,
): Promise<{ status: number; ms: number; err?: string }> {
  const startedAt = now();
  const address = baseUrl.replace(/\/+$/, '') + UPLOAD_PATH;
  const answer = await port.upload(address, path, headers).catch((error) => ({
    status: 0,
    err: shortMessage(error),
  }));
  await port.discard(path).catch(() => {});
  return { ...answer, ms: now() - startedAt };
}

/** Resets the quota of uploads when a new day begins. The number of failed uploads stays. */
export function rollDay(state: ErrorUploadState, timeMs: number): ErrorUploadState {
  const day = new Date(timeMs).toISOString().slice(0, 10);
  return day === state.day ? state : { ...state, day, count: 0, bytes: 0 };
}

const isOverQuota = ({ count, bytes }: ErrorUploadState, { crashes, size }: LogBundle): boolean =>
  (crashes === 0 && count >= UPLOAD_DAY_MAX) || bytes + size > UPLOAD_DAY_BYTES;

/** Status 200 means that the server already had this upload. */
const isAccepted = (status: number): boolean => status === 202 || status === 200;

const isWorthRetrying = (status: number): boolean =>
  status === 0 || status === 429 || status >= 500;

function resultOf(status: number): UploadResult {
  if (status === 202) return 'ok';
  if (status === 200) return 'duplicate';
  return isWorthRetrying(status) ? 'retry' : 'rejected';
}

function stateAfter(
  state: ErrorUploadState,
  status: number,
  { lastT, size }: LogBundle,
  now: number,
): ErrorUploadState {
  if (isAccepted(status)) {
    const { day, count, bytes } = state;
    return { ...FRESH, cursorT: lastT, day, count: count + 1, bytes: bytes + size };
  }
  const failures = state.failures + 1;
  return { ...state, failures, backoffUntil: now + backoffMs(status, failures) };
}

const backoffMs = (status: number, failures: number): number =>
  isWorthRetrying(status)
    ? growingPause(failures - 1, UPLOAD_BACKOFF_BASE_MS, UPLOAD_BACKOFF_MAX_MS)
    : UPLOAD_BACKOFF_MAX_MS;

async function loadState(store: ErrorUploadPorts['store']): Promise<ErrorUploadState> {
  try {
    const text = await store.get(UPLOAD_STATE_KEY);
    return { ...FRESH, ...(text ? JSON.parse(text) : {}) };
  } catch (error) {
    report({ res: 'state-reset', err: shortMessage(error) });
    return FRESH;
  }
}

const report = (fields: object): void => trace('errlog.upload', fields);

const shortMessage = (error: unknown): string => messageOf(error).slice(0, ERROR_MAX);
