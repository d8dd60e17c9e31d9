/** A phone with only what tests need: it signs in, registers, and signs its requests. */

import { hexToBytes } from '@noble/hashes/utils.js';
import type { BuildSettings } from '@/core/build-settings';
import { canonicalDid, type Did, didHex } from '@/lib/did';
import {
  generateAccountIk,
  generateSignerKey,
  signGrant,
  signPayload,
} from '@/services/crypto/account-keys';
import { generateDeviceKeys, signDeviceCert } from '@/services/crypto/device-keys';
import type { GroupIdentity } from '@/services/crypto/group-identity';
import {
  generateEphemeralKey,
  generateRandomness,
  generateSalt,
} from '@/services/crypto/login-values';
import type { KeyPair } from '@/services/crypto/primitives';
import { computeNonce } from '@/services/identity/account-seed';
import { contract } from './contract.ts';
import type { Endpoint, Entry, Reply, Request } from './endpoint.ts';
import { FormError, type Readings, read } from './fields.ts';
import type { LocalNetwork } from './network.ts';
import { signedBytes } from './verify.ts';

type Store = typeof contract.store;
type Signature = 'grant' | 'sigSigner' | 'sigAcctIk' | 'sigOwnerAnon' | 'anonSig' | 'timestamp';
type Unsigned<T> = T extends unknown ? Omit<T, Signature> : never;

export type Outcome<T> = T & { error?: { code: string; message: string } };
export type TestPhone = Awaited<ReturnType<typeof registerPhone>>;

export const base64 = (bytes: Uint8Array | string) =>
  Buffer.from(typeof bytes === 'string' ? hexToBytes(bytes) : bytes).toString('base64');

export async function post<T>(url: string, body: unknown): Promise<Outcome<T>> {
  const response = await fetch(url, { method: 'POST', body: JSON.stringify(body) });
  return response.json();
}

/** Types an e-mail address into a sign-in page. Returns the URL to which the page then leads. */
export async function typeAddress(page: URL, address: string): Promise<URL> {
  const body = new URLSearchParams({ address });
  const answer = await fetch(page, { method: 'POST', body, redirect: 'manual' });
  return new URL(answer.headers.get('location') ?? '');
}

/** Signs in with Google, and asks the prover for the identity. */
export async function signIn({ config }: LocalNetwork, address: string, salt = generateSalt()) {
  const key = generateEphemeralKey();
  const randomness = generateRandomness();
  const nonce = computeNonce(key.ephPkHi, key.ephPkLo, 142, randomness);
  const page = new URL(config.GOOGLE_AUTHORIZE_URL);
  page.search = String(
    new URLSearchParams({
      client_id: config.GOOGLE_OIDC_CLIENT_IDS.web,
      redirect_uri: 'http://app.example/sign-in',
      response_type: 'id_token',
      nonce,
    }),
  );
  const back = await typeAddress(page, address);
  const jwt = new URLSearchParams(back.hash.slice(1)).get('id_token') ?? '';
  const proof = await post<Reply<(typeof contract.prover)['/v0/prove']>>(
    `${config.PROVER_BASE_URL}/v0/prove`,
    {
      jwt,
      eph_pk: Buffer.from(key.publicKey).toString('hex'),
      max_epoch: 142,
      randomness,
      salt,
      kind: 'google',
    },
  );
  return { key, randomness, salt, jwt, ...proof };
}

export async function registerPhone(network: LocalNetwork, address: string) {
  const { proof, public_signals } = await signIn(network, address);
  const did = canonicalDid(public_signals.did);
  const accountIk = generateAccountIk();
  const first = createDevice(accountIk, did);
  const registration = {
    groth16Proof: Buffer.from(JSON.stringify(proof)).toString('base64'),
    publicSignals: {
      nonce: public_signals.nonce,
      accountSeed: public_signals.account_seed,
      audHash: public_signals.aud_hash,
      issHash: public_signals.iss_hash,
      pubkeyHash: public_signals.pubkey_hash,
      ephPkHi: public_signals.eph_pk_hi,
      ephPkLo: public_signals.eph_pk_lo,
      maxEpoch: String(public_signals.max_epoch),
    },
    accountIkPub: base64(accountIk.publicKey),
    firstDevice: first.record,
  };
  const url = `${network.config.STORE_SWARM0_URL}/v1/did/register`;
  const registered = await post<{ registeredAt: string }>(url, registration);
  return { accountIk, registration, registered, ...phoneOf(network, accountIk, did, first) };
}

/**
 * Makes another device of the same identity. The servers don't know it until it is sent to
 * `/v1/devices/publish`.
 */
export const addDevice = (network: LocalNetwork, { accountIk, didText }: TestPhone) =>
  phoneOf(network, accountIk, didText, createDevice(accountIk, didText));

function phoneOf(
  { config }: LocalNetwork,
  accountIk: KeyPair,
  didText: Did,
  { signer, record }: ReturnType<typeof createDevice>,
) {
  const did = base64(didHex(didText));
  const signerPub = Buffer.from(signer.publicKey).toString('hex');
  const grant = {
    signerPub: base64(signer.publicKey),
    did,
    sigAcctIk: base64(signGrant(accountIk, signerPub, didText).sigAcctIK),
  };
  const keys = { sigSigner: signer, sigAcctIk: accountIk };

  return {
    did,
    didText,
    device: record,
    grant,
    signer,
    ask: asker(config, keys, { grant }),
  };
}

/**
 * Makes requests as a member of a private group. The store knows members only by the keys with
 * which they sign there.
 */
export const asMember = ({ config }: LocalNetwork, { sign }: Pick<GroupIdentity, 'sign'>) =>
  asker(config, { sigOwnerAnon: sign, anonSig: sign });

/**
 * Returns a function that sends requests to the store, with the signatures that each endpoint in
 * `contract` asks for.
 */
function asker(config: BuildSettings, keys: Readonly<Record<string, KeyPair>>, signer = {}) {
  const unsigned = Object.fromEntries(Object.keys(keys).map((at) => [at, NO_SIGNATURE]));

  function sign(endpoint: Endpoint, body: object, timestamp: string): object | undefined {
    const members = { ...signer, ...unsigned, timestamp, ...body };
    const request = Object.fromEntries(
      Object.entries(members).filter(
        ([name]) => name in body || Object.hasOwn(endpoint.request, name),
      ),
    );
    const readings = readIfFits(endpoint, request);
    for (const { at, over } of readings ? endpoint.proofs : []) {
      const key = keys[at];
      if (key && readings) request[at] = base64(signPayload(key, signedBytes(over, readings)));
    }
    return readings && request;
  }

  return async <Path extends keyof Store>(
    path: Path,
    body: Unsigned<Request<Store[Path]>>,
    timestamp = String(Date.now()),
  ): Promise<Outcome<Reply<Store[Path]>>> => {
    const entry: Entry = contract.store[path];
    const forms: readonly Endpoint[] = Array.isArray(entry) ? entry : [entry];
    const signed = forms.map((form) => sign(form, body, timestamp)).find(Boolean);
    return post(`${config.STORE_SWARM0_URL}${path}`, signed ?? body);
  };
}

function createDevice(accountIk: KeyPair, did: string) {
  const signer = generateSignerKey();
  const keys = generateDeviceKeys(2);
  const deviceId = base64(keys.deviceId);
  const deviceIkPub = base64(keys.ik.publicKey);
  const record = {
    deviceId,
    deviceIkPub,
    signedPrekey: { id: 1, pub: base64(keys.spk.publicKey), sig: base64(keys.spkSig) },
    oneTimePrekeys: keys.opks.map(({ publicKey }, index) => ({
      id: index + 1,
      pub: base64(publicKey),
    })),
    signerPub: base64(signer.publicKey),
    devicecert: {
      deviceIkPub,
      deviceId,
      did: base64(didHex(did)),
      sigAcctIk: base64(signDeviceCert(accountIk, keys, did).sigAcctIK),
    },
    deviceLabel: 'Phone',
    formFactor: 'DEVICE_FORM_FACTOR_PHONE',
    installTag: base64(new Uint8Array(32)),
  };
  return { signer, record };
}

const NO_SIGNATURE = base64(new Uint8Array(64));

function readIfFits(endpoint: Endpoint, request: object): Readings | undefined {
  try {
    return read(endpoint.request, request);
  } catch (error) {
    if (error instanceof FormError) return undefined;
    throw error;
  }
}
