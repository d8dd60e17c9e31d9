import { expect, test } from 'vitest';
import * as build from './build-config';
import { type BuildSettings, checkSettings } from './build-settings';

const { configureBuild } = build;
const settings = checkSettings({ ...build });

const SOCKET = '/ip4/127.0.0.1/tcp/1/ws/p2p/relay';

const relayAt = (...wakuMultiaddrs: string[]) => ({
  RELAYS: settings.RELAYS.map((relay) => ({ ...relay, wakuMultiaddrs })),
});

const callsAt = (...addresses: string[]) => ({
  SFU_STATIC_CANDIDATES: addresses.map((apiUrl) => ({
    ...{ peerId: '12D3KooW', wsUrl: 'ws://localhost', region: '' },
    apiUrl,
  })),
});

const nodesWith = (...shares: number[]) => ({
  THRESHOLD_NODES: shares.map((shareIndex) => ({ baseUrl: 'http://localhost', shareIndex })),
});

test('takes what the page or the bundler gives, and changes while the app runs', () => {
  expect(build.WAKU_CLUSTER_ID).toBe(1);
  configureBuild({ WAKU_CLUSTER_ID: 7 });
  expect(build.WAKU_CLUSTER_ID).toBe(7);
  expect(build.STORE_SWARM0_URL).toBe(settings.STORE_SWARM0_URL);
});

test.each<[string, Partial<BuildSettings>, string | RegExp]>([
  ['a missing value', { NAME_BASE_URL: undefined }, /NAME_BASE_URL.*"https:\/\/names\.example"/],
  ['an address without a scheme', { SCAN_BASE_URL: 'scan.example' }, /SCAN_BASE_URL is wrong/],
  ['text for a number', { WAKU_SHARD: '0' as never }, /WAKU_SHARD is wrong, as in 0/],
  ['a relay without addresses', { RELAYS: [{} as never] }, /RELAYS is wrong.*wakuMultiaddrs/],
  ['a relay that has only a URL', relayAt('wss://relay.example'), /RELAYS is wrong.* \/dns4\//],
  [
    'a server that takes no calls',
    callsAt('https://sfu.example'),
    /SFU_STATIC_CANDIDATES.*\/sfu\/v1/,
  ],
  ['a node without a share', nodesWith(0, 1, 2), /THRESHOLD_NODES is wrong.* from 1 to 3/],
  ['a node with an unknown share', nodesWith(1, 2, 4), /THRESHOLD_NODES is wrong/],
  ['two nodes with the same share', nodesWith(1, 2, 2), /THRESHOLD_NODES is wrong/],
  ['a button that does nothing', { APPLE_WEB_LOGIN: null }, /APPLE_WEB_LOGIN_ENABLED must be/],
])('names %s', (_, change, message) => {
  expect(() => checkSettings({ ...settings, ...change })).toThrow(message);
  expect(() => configureBuild(change)).toThrow(message);
});

test.each<Partial<BuildSettings>>([
  relayAt('http://localhost', SOCKET),
  callsAt('http://localhost', 'http://localhost:1/sfu/v1/'),
  { ...nodesWith(1, 1, 1), THRESHOLD_SRV_NAME: '_threshold._tcp.example', LOCAL_NETWORK: false },
  { APPLE_WEB_LOGIN: null, APPLE_WEB_LOGIN_ENABLED: false },
])('takes settings that work in spite of a useless part: %j', (change) => {
  expect(() => checkSettings({ ...settings, ...change })).not.toThrow();
});

test.each<Partial<BuildSettings>>([
  { STORE_SWARM0_URL: 'https://store.example' },
  { STORE_SWARM1_URL: 'http://127.0.0.1:80@store.example/' },
  { PROVER_BASE_URL: 'http://localhost.example/prover' },
  { GOOGLE_TOKEN_URL: 'https://oauth.example/token' },
  { THRESHOLD_NODES: [{ baseUrl: 'https://node.example', shareIndex: 1 }] },
  { THRESHOLD_SRV_NAME: '_threshold._tcp.example' },
  ...['/dns4/relay.example', ' /dns4/relay.example'].map((address) => relayAt(SOCKET, address)),
  { APP_ENV: 'production' },
  { NETWORK_ENV: 'mainnet' },
])('the local network, with its test wallet, stays away from real things: %j', (change) => {
  const [name] = Object.keys(change);
  const message = new RegExp(`LOCAL_NETWORK must be false, as ${name} is`);
  expect(() => configureBuild(change)).toThrow(message);
  expect(() => configureBuild({ ...change, LOCAL_NETWORK: false })).not.toThrow();
  configureBuild(settings);
});

test('names everything that is missing at once', () => {
  expect(() => checkSettings({})).toThrow(/APP_ENV.*LOCAL_NETWORK/s);
});
