import type { BuildSettings } from '@/core/build-settings';

/**
 * A placeholder for the address at which the page was opened, because sign-in pages lead back to
 * it. The web server replaces it with the real address.
 */
export const APP_ORIGIN = 'http://app.invalid';

/**
 * Adapts the settings to phones. The app has no web address there, so sign-in pages lead back to it
 * by a link that opens the app.
 */
export const settingsForPhones = (settings: BuildSettings): BuildSettings =>
  JSON.parse(JSON.stringify(settings).replaceAll(`${APP_ORIGIN}/apple`, 'quendaapp://apple'));

/** The settings that connect an app to the local network. `http` is the address of its servers. */
export const settingsFor = (
  http: string,
  relay: string,
  sfus: BuildSettings['SFU_STATIC_CANDIDATES'] = [],
): BuildSettings => ({
  APP_ENV: 'local',
  NETWORK_ENV: 'testnet',
  APP_METADATA: {
    name: 'Kelbo',
    description: 'Kelbo on the local network',
    url: APP_ORIGIN,
    icons: [`${APP_ORIGIN}/favicon.ico`],
    redirect: { native: 'quendaapp://' },
  },
  REOWN_PROJECT_ID: 'local',

  PROVER_BASE_URL: `${http}/prover`,
  // Another name for the same machine. Apps see two hosts then, and correct their clock only if two
  // of them agree on the time.
  NAME_BASE_URL: `${http.replace('localhost', '127.0.0.1')}/names`,
  SCAN_BASE_URL: `${http}/scan`,
  TRANSLATE_BASE_URL: `${http}/translate`,
  THIRDPARTY_BASE_URL: `${http}/translate-proxy`,
  ERRLOG_BASE_URL: `${http}/logs`,
  STORE_SWARM0_URL: `${http}/store`,
  STORE_SWARM1_URL: '',
  THRESHOLD_NODES: [1, 2, 3].map((shareIndex) => ({
    baseUrl: `${http}/threshold/${shareIndex}`,
    shareIndex,
  })),
  THRESHOLD_META: { k: 2, n: 3, version: 'v2' },
  THRESHOLD_SRV_NAME: '',

  WAKU_CLUSTER_ID: 1,
  WAKU_SHARD: 0,
  WAKU_SHARDS: [0],
  RELAYS: [
    {
      peerId: relay.replace(/^.*\/p2p\//, ''),
      rest: `${http}/relay`,
      wakuMultiaddrs: [relay],
      region: 'local',
    },
  ],
  SFU_STATIC_CANDIDATES: sfus,
  GROUP_KEY_STEP: true,
  GROUP_REKEY_FALLBACK_MS: 30_000,

  GOOGLE_ANDROID_CLIENT_ID: 'local-android',
  GOOGLE_OIDC_CLIENT_IDS: { android: 'local-android', ios: 'local-ios', web: 'local-web' },
  GOOGLE_AUTHORIZE_URL: `${http}/google/authorize`,
  GOOGLE_TOKEN_URL: `${http}/google/token`,
  APPLE_WEB_LOGIN: {
    authorizeUrl: `${http}/apple/authorize`,
    servicesId: 'com.orvantel.quenda.services',
    redirectUri: `${http}/apple/callback?return=${APP_ORIGIN}/apple-callback`,
  },
  APPLE_WEB_LOGIN_ENABLED: true,
  APPLE_WEB_RETURN_URL: `${APP_ORIGIN}/apple-callback`,

  LOCAL_NETWORK: true,
});
