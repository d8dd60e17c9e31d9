import { chatDeviceSession } from '@/core/message-deps';
import { coreConfig } from '@/core/runtime';
import { serverTimeNow } from '@/core/server-time';
import { httpPostJson } from '@/services/http/json-client';
import { createNameGateway } from './create-name-gateway';

export type { NameCard, NameOutcome } from './create-name-gateway';

export const { claimUsername, renameUsername, releaseUsername, searchIdentity, resolveIdentity } =
  createNameGateway({
    post: async (path, body, timeoutMs) =>
      httpPostJson(coreConfig().nameBaseUrl, path, body, { timeoutMs }),
    serverTimeNow,
    loadDeviceSession: () => chatDeviceSession().loadDeviceSession(),
  });
