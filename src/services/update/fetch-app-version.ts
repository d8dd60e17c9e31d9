import '@/core/app-core';
import { coreConfig } from '@/core/runtime';
import { httpGetJson } from '@/services/http/json-client';
import { type AppVersionInfo, parseAppVersion } from './app-version';

const TIMEOUT_MS = 6000;

export async function fetchAppVersion(platform: string): Promise<AppVersionInfo> {
  const query = { platform };
  const options = { query, timeoutMs: TIMEOUT_MS };
  const answer = await httpGetJson(coreConfig().nameBaseUrl, '/v1/app-version', options);
  return parseAppVersion(answer, platform);
}
