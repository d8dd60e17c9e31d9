/**
 * The settings of this build, as one JSON object. It comes from `globalThis.messengerConfig`, which
 * a page sets before the app loads, or else from the variable `EXPO_PUBLIC_MESSENGER_CONFIG`, which
 * the bundler writes into the app. If settings are wrong or missing, loading this module fails and
 * names them.
 */

import { CodedError } from '@/lib/errors';
import { type BuildSettings, checkSettings } from './build-settings';

export type { BuildSettings };

let settings = checkSettings(given());

export let {
  APP_ENV,
  NETWORK_ENV,
  APP_METADATA,
  REOWN_PROJECT_ID,
  PROVER_BASE_URL,
  NAME_BASE_URL,
  SCAN_BASE_URL,
  TRANSLATE_BASE_URL,
  THIRDPARTY_BASE_URL,
  ERRLOG_BASE_URL,
  STORE_SWARM0_URL,
  STORE_SWARM1_URL,
  THRESHOLD_NODES,
  THRESHOLD_META,
  THRESHOLD_SRV_NAME,
  WAKU_CLUSTER_ID,
  WAKU_SHARD,
  WAKU_SHARDS,
  RELAYS,
  SFU_STATIC_CANDIDATES,
  GROUP_KEY_STEP,
  GROUP_REKEY_FALLBACK_MS,
  GOOGLE_ANDROID_CLIENT_ID,
  GOOGLE_OIDC_CLIENT_IDS,
  GOOGLE_AUTHORIZE_URL,
  GOOGLE_TOKEN_URL,
  APPLE_WEB_LOGIN,
  APPLE_WEB_LOGIN_ENABLED,
  APPLE_WEB_RETURN_URL,
  LOCAL_NETWORK,
} = settings;

/** Changes some settings. Only tests call this. */
export function configureBuild(changes: Partial<BuildSettings>): void {
  settings = checkSettings({ ...settings, ...changes });
  ({
    APP_ENV,
    NETWORK_ENV,
    APP_METADATA,
    REOWN_PROJECT_ID,
    PROVER_BASE_URL,
    NAME_BASE_URL,
    SCAN_BASE_URL,
    TRANSLATE_BASE_URL,
    THIRDPARTY_BASE_URL,
    ERRLOG_BASE_URL,
    STORE_SWARM0_URL,
    STORE_SWARM1_URL,
    THRESHOLD_NODES,
    THRESHOLD_META,
    THRESHOLD_SRV_NAME,
    WAKU_CLUSTER_ID,
    WAKU_SHARD,
    WAKU_SHARDS,
    RELAYS,
    SFU_STATIC_CANDIDATES,
    GROUP_KEY_STEP,
    GROUP_REKEY_FALLBACK_MS,
    GOOGLE_ANDROID_CLIENT_ID,
    GOOGLE_OIDC_CLIENT_IDS,
    GOOGLE_AUTHORIZE_URL,
    GOOGLE_TOKEN_URL,
    APPLE_WEB_LOGIN,
    APPLE_WEB_LOGIN_ENABLED,
    APPLE_WEB_RETURN_URL,
    LOCAL_NETWORK,
  } = settings);
}

function given(): Partial<BuildSettings> {
  const { messengerConfig } = globalThis as { messengerConfig?: Partial<BuildSettings> };
  if (messengerConfig) return messengerConfig;
  try {
    return JSON.parse(process.env.EXPO_PUBLIC_MESSENGER_CONFIG || '{}');
  } catch {
    const message = 'EXPO_PUBLIC_MESSENGER_CONFIG holds no JSON, as in {"APP_ENV":"production",…}';
    throw new CodedError('ERR_BUILD_CONFIG', message);
  }
}
