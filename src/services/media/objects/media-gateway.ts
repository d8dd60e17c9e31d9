import '@/core/app-core';
import { chatDeviceSession } from '@/core/message-deps';
import { coreConfig } from '@/core/runtime';
import { httpPostJson } from '@/services/http/json-client';
import { ServiceError } from '@/services/http/service-error';
import { nameServerProof } from '@/services/name/name-server-proof';
import { utf8 } from '@/services/store/bytes';

/** The storage key of an encrypted file. `sha256` is the hash of its bytes, in hex. */
export const mediaKey = (sha256: string): string => `media/${sha256}`;

/**
 * Asks the name server, which also manages pictures and files, for a temporary address under which
 * one file can be stored or fetched.
 */
export async function presignMedia(key: string, method: 'put' | 'get'): Promise<string> {
  const session = await chatDeviceSession().loadDeviceSession();
  if (!session) throw new ServiceError('ERR_NO_SESSION', 'presign: 未登录(无设备会话)');

  const reply = await httpPostJson(coreConfig().nameBaseUrl, '/v1/media/presign', {
    key,
    method,
    ...nameServerProof(session, utf8(`presign:v1:${method}:${key}`)),
  });
  const { url } = Object(reply) as { url?: unknown };
  if (typeof url !== 'string' || !url) throw new ServiceError('ERR_PRESIGN', 'presign: 响应无 url');
  return url;
}
