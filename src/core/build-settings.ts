/**
 * Lists a build's settings. Each has an example value and a rule such as `text`, which checks the
 * real value.
 */

import { CodedError } from '@/lib/errors';

const SETTINGS = {
  APP_ENV: word('production'),
  /** On "mainnet" the wallets use the real chains, otherwise the test networks. */
  NETWORK_ENV: word('mainnet'),
  APP_METADATA: record({
    name: word('Kelbo'),
    description: text('Private chats'),
    url: address('https://app.example'),
    icons: list(address('https://app.example/apple-touch-icon.png')),
    redirect: record({ native: word('quendaapp://') }),
  }),
  /** If this is empty, nobody can sign in with a wallet, though the buttons for it stay. */
  REOWN_PROJECT_ID: text('0123456789abcdef0123456789abcdef'),

  PROVER_BASE_URL: address('https://prover.example'),
  NAME_BASE_URL: address('https://names.example'),
  SCAN_BASE_URL: address('https://scan.example'),
  /** This address and the next two may be empty, which switches off their service. */
  TRANSLATE_BASE_URL: addressOrNone('https://translate.example'),
  THIRDPARTY_BASE_URL: addressOrNone('https://translate-proxy.example'),
  ERRLOG_BASE_URL: addressOrNone('https://logs.example'),

  STORE_SWARM0_URL: address('https://store0.example'),
  STORE_SWARM1_URL: addressOrNone('https://store1.example'),
  THRESHOLD_NODES: list(
    record({ baseUrl: address('https://threshold1.example'), shareIndex: whole(1) }),
  ),
  THRESHOLD_META: record({ k: whole(2), n: whole(3), version: optional(word('v2')) }),
  /**
   * A DNS name whose SRV records list the threshold nodes. If this is empty or can't be looked up,
   * the app takes `THRESHOLD_NODES`.
   */
  THRESHOLD_SRV_NAME: text('_threshold._tcp.example'),

  WAKU_CLUSTER_ID: whole(1),
  WAKU_SHARD: whole(0),
  WAKU_SHARDS: list(whole(0)),
  RELAYS: list(
    record({
      peerId: word('16Uiu2HAm…'),
      rest: address('https://relay1.example'),
      wakuMultiaddrs: list(word('/dns4/relay1.example/tcp/443/wss/p2p/16Uiu2HAm…')),
      region: text('eu'),
    }),
  ),
  SFU_STATIC_CANDIDATES: list(
    record({
      peerId: word('12D3KooW…'),
      wsUrl: word('wss://sfu1.example'),
      apiUrl: address('https://sfu1.example/sfu/v1'),
      region: text('eu'),
    }),
  ),
  GROUP_KEY_STEP: either(true),
  GROUP_REKEY_FALLBACK_MS: whole(30_000),

  GOOGLE_ANDROID_CLIENT_ID: text('123-android.apps.googleusercontent.com'),
  /**
   * OAuth clients of one Google project. Phones also request tokens for the `web` client, because
   * an identity is derived from that client's id: it must be the same on every device and must
   * never change. Identities made with the Android client are only found by Android builds whose
   * `web` is empty.
   */
  GOOGLE_OIDC_CLIENT_IDS: record({
    android: text('123-android.apps.googleusercontent.com'),
    ios: text('123-ios.apps.googleusercontent.com'),
    web: text('123-web.apps.googleusercontent.com'),
  }),
  GOOGLE_AUTHORIZE_URL: address('https://accounts.google.com/o/oauth2/v2/auth'),
  GOOGLE_TOKEN_URL: address('https://oauth2.googleapis.com/token'),
  /** If this is null, the next setting has to be false. */
  APPLE_WEB_LOGIN: orNull(
    record({
      authorizeUrl: address('https://appleid.apple.com/auth/authorize'),
      servicesId: word('com.orvantel.quenda.services'),
      redirectUri: address('https://app.example/apple-form/browsers'),
    }),
  ),
  APPLE_WEB_LOGIN_ENABLED: either(true),
  /** Phones need another address here, and in `redirectUri`: see README.md. */
  APPLE_WEB_RETURN_URL: text('https://app.example/apple-callback'),

  /**
   * For development: one machine plays all the servers, its sign-in pages accept anyone, and a test
   * wallet signs. May only be true if every server address is on this machine and the two settings
   * at the top are "local" and "testnet". So a copied line can't switch it on in a real deployment.
   */
  LOCAL_NETWORK: either(false),
};

export type BuildSettings = {
  [Name in keyof typeof SETTINGS]: Value<(typeof SETTINGS)[Name]>;
};

/**
 * Returns the settings, or fails and names each one that is wrong or missing, with an example of
 * what it should look like.
 */
export function checkSettings(settings: Partial<BuildSettings>): BuildSettings {
  const faults = Object.entries<Rule<unknown>>(SETTINGS).flatMap(([name, { fits, example }]) =>
    fits(settings[name as keyof BuildSettings])
      ? []
      : [
          `${name} ${name in settings ? 'is wrong' : 'is missing'}, as in ${JSON.stringify(example)}`,
        ],
  );
  const checked = settings as BuildSettings;
  if (faults.length === 0) faults.push(...deadEndsIn(checked));
  if (faults.length > 0) {
    throw new CodedError('ERR_BUILD_CONFIG', `The app is not configured:\n${faults.join('\n')}`);
  }
  return checked;
}

/** Finds settings that have the right form, but with which the app or a part of it can't work. */
function* deadEndsIn(settings: BuildSettings): Generator<string> {
  const relays = settings.RELAYS.flatMap(({ wakuMultiaddrs }) => wakuMultiaddrs);
  if (isWithout(/^\//, relays)) {
    yield 'RELAYS is wrong: wakuMultiaddrs needs addresses such as /dns4/…/tcp/443/wss/p2p/…';
  }
  const mediaServers = settings.SFU_STATIC_CANDIDATES.map(({ apiUrl }) => apiUrl);
  if (isWithout(/^https?:\/\/[^/]+\/sfu\/v1\/?$/, mediaServers)) {
    yield 'SFU_STATIC_CANDIDATES is wrong: apiUrl needs the path /sfu/v1';
  }

  const { n } = settings.THRESHOLD_META;
  // Signing up sends each node one of the shares 1 to `n` of a key. Signing in on another device
  // takes several different ones.
  const shares = settings.THRESHOLD_NODES.map(({ shareIndex }) => shareIndex);
  const isUnknown = shares.some((share) => share < 1 || share > n);
  const isRepeated = new Set(shares).size < shares.length;
  if (!settings.THRESHOLD_SRV_NAME && (isUnknown || isRepeated)) {
    yield `THRESHOLD_NODES is wrong: each node needs a shareIndex of its own, from 1 to ${n}`;
  }

  if (settings.APPLE_WEB_LOGIN_ENABLED && !settings.APPLE_WEB_LOGIN) {
    yield 'APPLE_WEB_LOGIN_ENABLED must be false, as APPLE_WEB_LOGIN is null';
  }
  if (settings.LOCAL_NETWORK) yield* realThings(settings);
}

/** Whether none of the addresses has the form that works. One is enough for the app. */
const isWithout = (form: RegExp, addresses: readonly string[]): boolean =>
  addresses.length > 0 && !addresses.some((address) => form.test(address));

/** Recognises server addresses in the settings. The `wakuMultiaddrs` of relays begin with "/". */
const SERVER = /^(\/|(https?|wss?):)/i;
/**
 * Matches addresses on this machine. The pattern includes the end of the port, or
 * "http://localhost:1@elsewhere.example" would pass.
 */
const HERE = /^((http|ws):\/\/(127\.0\.0\.1|localhost)(:\d+)?(\/|$)|\/ip4\/127\.0\.0\.1\/)/;

function realThings(settings: BuildSettings): string[] {
  // `APP_METADATA` and `APPLE_WEB_RETURN_URL` only say where the app itself is, so they are not
  // checked. `THRESHOLD_SRV_NAME` is checked below.
  const { APP_METADATA, APPLE_WEB_RETURN_URL, THRESHOLD_SRV_NAME, ...servers } = settings;
  const elsewhere = Object.entries(servers).flatMap(([name, value]) =>
    textsIn(value)
      // Finds the servers that aren't on the developer's own machine. Blanks are removed first,
      // because code that uses an address ignores them, but the patterns don't.
      .map((text) => text.replace(/\s/g, ''))
      .filter((text) => SERVER.test(text) && !HERE.test(text))
      .map((text) => [name, text]),
  );
  // `LOCAL_NETWORK` allows only servers on the developer's own machine. This name always leads to
  // others, because it is looked up in the public DNS.
  if (THRESHOLD_SRV_NAME) elsewhere.push(['THRESHOLD_SRV_NAME', THRESHOLD_SRV_NAME]);
  const { APP_ENV, NETWORK_ENV } = settings;
  return [
    ...elsewhere.map(([name, text]) => `${name} is elsewhere: ${text}`),
    ...(APP_ENV === 'local' ? [] : [`APP_ENV is "${APP_ENV}" and not "local"`]),
    ...(NETWORK_ENV === 'testnet' ? [] : [`NETWORK_ENV is "${NETWORK_ENV}" and not "testnet"`]),
  ].map((why) => `LOCAL_NETWORK must be false, as ${why}`);
}

const textsIn = (value: unknown): string[] =>
  typeof value === 'string' ? [value] : Object.values(Object(value)).flatMap(textsIn);

interface Rule<T> {
  readonly example: T;
  fits(value: unknown): boolean;
}
type Value<R> = R extends Rule<infer T> ? T : never;

function rule<T>(example: T, fits: (value: unknown) => boolean): Rule<T> {
  return { example, fits };
}

function text(example: string) {
  return rule(example, (value) => typeof value === 'string');
}

function word(example: string) {
  return rule(example, (value) => typeof value === 'string' && value.trim() !== '');
}

function address(example: string) {
  return rule(
    example,
    (value) => typeof value === 'string' && /^https?:\/\/[^\s/]\S*$/.test(value),
  );
}

function addressOrNone(example: string) {
  return rule(example, (value) => value === '' || address(example).fits(value));
}

function whole(example: number) {
  return rule(example, (value) => Number.isSafeInteger(value) && Number(value) >= 0);
}

function either(example: boolean) {
  return rule(example, (value) => typeof value === 'boolean');
}

function list<T>({ example, fits }: Rule<T>) {
  return rule([example], (value) => Array.isArray(value) && value.every(fits));
}

function orNull<T>({ example, fits }: Rule<T>) {
  return rule<T | null>(example, (value) => value === null || fits(value));
}

function optional<T>({ example, fits }: Rule<T>) {
  return rule<T | undefined>(example, (value) => value === undefined || fits(value));
}

function record<Members extends Record<string, Rule<unknown>>>(members: Members) {
  const rules = Object.entries(members);
  const example = Object.fromEntries(rules.map(([name, member]) => [name, member.example]));
  return rule(
    example as { [Name in keyof Members]: Value<Members[Name]> },
    (value) =>
      typeof value === 'object' &&
      value !== null &&
      rules.every(([name, { fits }]) => fits((value as Record<string, unknown>)[name])),
  );
}
