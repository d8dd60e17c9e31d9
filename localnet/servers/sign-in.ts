/** Sign-in pages that accept any address without a password, and the id tokens that they issue. */

import {
  createHash,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  randomUUID,
  sign,
  verify,
} from 'node:crypto';
import { computeNonce } from '@/services/identity/account-seed';
import type { Claims, SignIns } from '../gates.ts';
import type { Answer, Call, Server } from '../http.ts';
import { Refusal } from '../refusal.ts';
import type { State } from '../state.ts';
import { signInPage } from './sign-in-page.ts';

const ISSUERS = {
  google: 'https://accounts.google.com',
  apple: 'https://appleid.apple.com',
} as const;
type Kind = keyof typeof ISSUERS;

const HOUR = 3600;

export function createSignIns(state: State, now: () => number) {
  let keys: { privateKey: KeyObject; publicKey: KeyObject } | undefined;

  /** Returns the signing key. It is stored, so that tokens stay valid after a restart. */
  const keyPair = () => {
    if (keys) return keys;
    const stored = state.secrets.get('id-tokens') ?? newKey();
    state.secrets.set(['id-tokens'], stored);
    const privateKey = createPrivateKey(stored);
    keys = { privateKey, publicKey: createPublicKey(privateKey) };
    return keys;
  };

  function issue(kind: Kind, address: string, { clientId, audience, nonce }: Request): string {
    const issued = Math.floor(now() / 1000);
    const payload = {
      iss: ISSUERS[kind],
      aud: audience || clientId,
      azp: clientId,
      sub: subjectOf(kind, address),
      email: address,
      email_verified: true,
      name: address.split('@')[0],
      ...(nonce && { nonce }),
      iat: issued,
      exp: issued + HOUR,
    };
    const signed = `${encode({ alg: 'ES256', typ: 'JWT', kid: 'local' })}.${encode(payload)}`;
    const signature = sign('sha256', Buffer.from(signed), {
      key: keyPair().privateKey,
      dsaEncoding: 'ieee-p1363',
    });
    return `${signed}.${signature.toString('base64url')}`;
  }

  /** Returns nothing if the token was issued elsewhere or has expired. */
  function claims(idToken: string): Claims | undefined {
    const [header, payload, signature = ''] = idToken.split('.');
    const key = { key: keyPair().publicKey, dsaEncoding: 'ieee-p1363' } as const;
    const signed = Buffer.from(`${header}.${payload}`);
    if (!payload || !verify('sha256', signed, key, Buffer.from(signature, 'base64url'))) {
      return undefined;
    }
    const text = Buffer.from(payload, 'base64url').toString();
    const { sub, aud, iss, exp, nonce = '' } = JSON.parse(text);
    if (exp * 1000 <= now()) return undefined;
    return { kind: iss === ISSUERS.apple ? 'apple' : 'google', sub, aud, iss, nonce };
  }

  const signIns: SignIns = {
    claims,
    nonce: (ephPk, maxEpoch, randomness) =>
      computeNonce(
        decimal(ephPk.subarray(0, 16)),
        decimal(ephPk.subarray(16)),
        Number(maxEpoch),
        decimal(randomness),
      ),
  };

  /**
   * Shows the sign-in page until the user has typed an email address, then leads back to the app
   * with the id token, or with a code for it.
   */
  const authorize = (
    kind: Kind,
    call: Call,
    finish: (request: Request, idToken: string) => URL,
  ) => {
    const request = requestOf(call);
    const address = new URLSearchParams(call.body.toString()).get('address')?.trim().toLowerCase();
    if (!address) return signInPage(kind);
    return redirect(finish(request, issue(kind, address, request)));
  };

  const google: Server = {
    answer(call) {
      if (call.path === '/token')
        return { body: exchange(new URLSearchParams(call.body.toString())) };
      return authorize('google', call, (request, idToken) => {
        const { returnTo, state: mark, responseType, challenge } = request;
        if (responseType.includes('id_token')) {
          returnTo.hash = String(new URLSearchParams({ state: mark, id_token: idToken }));
        } else {
          const code = randomUUID();
          state.signInCodes.set([code], { idToken, ...(challenge && { challenge }) });
          returnTo.searchParams.set('state', mark);
          returnTo.searchParams.set('code', code);
        }
        return returnTo;
      });
    },
  };

  /**
   * Exchanges a code for the id token. A code works only once, and only for the app that knows the
   * secret behind its challenge.
   */
  function exchange(form: URLSearchParams) {
    const code = form.get('code') ?? '';
    const signIn = state.signInCodes.get(code);
    state.signInCodes.delete(code);
    const proof = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url');
    if (!signIn || (signIn.challenge && signIn.challenge !== proof)) {
      throw new Refusal(400, 'invalid_grant', 'the code is unknown, used or not yours');
    }
    return {
      id_token: signIn.idToken,
      access_token: randomUUID(),
      token_type: 'Bearer',
      expires_in: HOUR,
      scope: 'openid email profile',
    };
  }

  /**
   * Simulates Apple's sign-in, and also the app's own server that leads the user back from there.
   */
  const apple: Server = {
    answer(call) {
      if (call.path === '/callback') {
        const { searchParams } = call.url;
        const back = addressOf(searchParams, 'return');
        for (const name of ['state', 'id_token']) {
          back.searchParams.set(name, searchParams.get(name) ?? '');
        }
        return redirect(back);
      }
      return authorize('apple', call, ({ returnTo, state: mark }, idToken) => {
        returnTo.searchParams.set('state', mark);
        returnTo.searchParams.set('id_token', idToken);
        return returnTo;
      });
    },
  };

  return { signIns, google, apple };
}

interface Request {
  clientId: string;
  /** The client id for which the token is issued. If empty, it is `clientId`. */
  audience: string;
  nonce: string;
  responseType: string;
  returnTo: URL;
  state: string;
  challenge: string;
}

function requestOf({ url: { searchParams } }: Call): Request {
  const given = (name: string) => searchParams.get(name) ?? '';
  if (!given('client_id')) throw new Refusal(400, 'invalid_request', 'client_id is missing');
  return {
    clientId: given('client_id'),
    audience: given('audience'),
    nonce: given('nonce'),
    responseType: given('response_type'),
    returnTo: addressOf(searchParams, 'redirect_uri'),
    state: given('state'),
    challenge: given('code_challenge'),
  };
}

function addressOf(parameters: URLSearchParams, name: string): URL {
  const address = parameters.get(name) ?? '';
  if (!URL.canParse(address)) throw new Refusal(400, 'invalid_request', `${name} is no address`);
  return new URL(address);
}

const redirect = (to: URL): Answer => ({ status: 303, headers: { Location: to.href } });

/** The user's id at Google or Apple. It must never change: the identity is derived from it. */
function subjectOf(kind: Kind, address: string): string {
  const digest = createHash('sha256').update(`${kind} ${address}`).digest();
  return kind === 'google'
    ? decimal(digest.subarray(0, 8)).padStart(21, '1')
    : `001234.${digest.toString('hex').slice(0, 32)}.0123`;
}

const newKey = () =>
  generateKeyPairSync('ec', { namedCurve: 'P-256' })
    .privateKey.export({ format: 'pem', type: 'pkcs8' })
    .toString();

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
const decimal = (bytes: Uint8Array) => BigInt(`0x${Buffer.from(bytes).toString('hex')}`).toString();
