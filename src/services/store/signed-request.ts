import { chatDeviceSession } from '@/core/message-deps';
import { clockRejectedDespiteCalibration, isClockRejection } from '@/core/server-clock';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { postProto } from './post-proto';

// Functions for signing a request, and for encoding the bytes that are signed.
export { sign, wireGrant, wireProof } from '@/services/e2ee/device-signer';
export { concatU8 as concat, u64BE, utf8 } from './bytes';

/** This device's keys for the signed-in identity. Fails if there are none. */
export async function requireSession(): Promise<DeviceSession> {
  const session = await chatDeviceSession().loadDeviceSession();
  if (!session) throw new Error('store:未登录(无设备会话),无法签名请求');
  return session;
}

/**
 * Sends a request to a store. `label` names it in the log. Without `retry`, the body is sent only
 * once.
 */
export async function postStore<Reply extends object>(
  label: string,
  baseUrl: string,
  path: string,
  body: object,
  retry = true,
  timeoutMs?: number,
): Promise<Partial<Reply>> {
  try {
    const reply = await postProto<Reply>(
      baseUrl,
      path,
      body,
      timeoutMs,
      undefined,
      undefined,
      retry,
    );
    console.info(`[store] ${label} → 200`);
    return reply;
  } catch (error) {
    const { status = 'ERR', code, message } = Object(error);
    console.warn(`[store] ${label} → ${status} ${code || message || ''}`);
    throw error;
  }
}

/**
 * Sends a signed read. If the server refuses the read's timestamp, the date of its answer may have
 * corrected the app's clock, so the read is signed again and sent once more. `buildBody` must
 * therefore read the time when it is called.
 */
export async function postSignedRead<Reply extends object>(
  label: string,
  baseUrl: string,
  path: string,
  buildBody: () => object,
): Promise<Partial<Reply>> {
  try {
    return await postStore<Reply>(label, baseUrl, path, buildBody());
  } catch (error) {
    if (!isClockRejection(error) || clockRejectedDespiteCalibration()) throw error;
    console.warn(`[store] ${label} → 401 replay, re-signed and sent once more`);
    return postStore<Reply>(label, baseUrl, path, buildBody());
  }
}
