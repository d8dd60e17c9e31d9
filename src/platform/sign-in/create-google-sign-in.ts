import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { useState } from 'react';
import { toString as encode } from 'uint8arrays';
import { CodedError, messageOf } from '@/lib/errors';
import { decodeJwtClaims } from '@/lib/jwt-payload';
import { limitTime } from '@/lib/limit-time';
import { limitedText } from '@/lib/limited-text';
import { primitives } from '@/platform/primitives';
import type { openAuthBrowser } from './auth-browser';

const EXCHANGE_MS = 20_000;

interface GoogleRequest {
  redirectUri: string;
  codeVerifier?: string;
  /** The client id for which Google issues the id token. */
  audience: string;
}

export type GoogleAnswer =
  | { type: 'success'; idToken: string | null; params: Record<string, string> }
  | { type: 'error'; error: unknown }
  | { type: 'cancel' | 'dismiss' };

interface GoogleClientIds {
  android?: string;
  ios?: string;
  web?: string;
}

interface GoogleRequestOptions {
  clientIds: GoogleClientIds;
  nonce: string;
}

interface GoogleSignInPorts {
  readonly authorizeUrl: string;
  readonly tokenUrl: string;
  readonly redirectUri: string;
  /** The platform whose client id is used. The redirect address is registered for that id. */
  client: keyof GoogleClientIds;
  /**
   * Google gives apps a code, which they exchange for a token. Web pages get the token directly.
   */
  answer: 'code' | 'id_token';
  openAuthBrowser: typeof openAuthBrowser;
}

interface Exchange extends GoogleRequest {
  clientId: string;
  code: string;
}

export function createGoogleSignIn(ports: GoogleSignInPorts) {
  /** Exchanges the code for an id token. Without a time limit, Android would wait for ever. */
  const exchangeCode = (exchange: Exchange): Promise<string | null> =>
    limitTime(askForToken(exchange), EXCHANGE_MS, () => new CodedError('ERR_TIMEOUT'));

  async function askForToken(exchange: Exchange): Promise<string | null> {
    const { clientId, code, redirectUri, codeVerifier, audience } = exchange;
    const response = await fetch(ports.tokenUrl, {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: queryOf({
        grant_type: 'authorization_code',
        client_id: clientId,
        code,
        redirect_uri: redirectUri,
        ...(audience !== clientId && { audience }),
        ...(codeVerifier && { code_verifier: codeVerifier }),
      }),
    }).catch((error) => {
      throw new CodedError('ERR_NETWORK', messageOf(error));
    });
    const answer = await limitedText(response);
    if (!response.ok) throw refusal('exchange', `HTTP ${response.status} ${answer}`);
    return JSON.parse(answer).id_token ?? null;
  }

  /**
   * Prepares a single sign-in. In Node, which has no screens, it is used instead of `useRequest`.
   */
  function start({ clientIds, nonce }: GoogleRequestOptions) {
    const clientId = clientIds[ports.client] ?? '';
    const state = randomText();
    const codeVerifier = ports.answer === 'code' ? randomText() : undefined;
    const request: GoogleRequest = {
      redirectUri: ports.redirectUri,
      // The identity is derived from the token, including its audience. So the audience has to be
      // the same on every device.
      audience: clientIds.web || clientId,
      ...(codeVerifier && { codeVerifier }),
    };

    async function ask(): Promise<GoogleAnswer> {
      const query = queryOf({
        client_id: clientId,
        redirect_uri: request.redirectUri,
        response_type: ports.answer,
        scope: 'openid email profile',
        // Otherwise a browser with only one Google account never offers to use another.
        prompt: 'select_account',
        state,
        nonce,
        ...(request.audience !== clientId && { audience: request.audience }),
        ...(codeVerifier && {
          code_challenge: challengeOf(codeVerifier),
          code_challenge_method: 'S256',
        }),
      });
      const page = `${ports.authorizeUrl}?${query}`;
      const { type, url = '' } = await ports.openAuthBrowser(page, request.redirectUri);
      if (type !== 'success') return { type };

      const params = paramsOf(url);
      if (params.state !== state) throw refusal('state_mismatch');
      if (params.error === 'access_denied') return { type: 'cancel' };
      if (params.error) throw refusal(params.error, params.error_description);
      const idToken =
        params.id_token ??
        (params.code && (await exchangeCode({ ...request, clientId, code: params.code }))) ??
        null;
      if (idToken && decodeJwtClaims(idToken).aud !== request.audience) {
        throw refusal('other_audience', 'The id token was made for another client.');
      }
      return { type: 'success', idToken: idToken || null, params };
    }

    return {
      request,
      prompt: (): Promise<GoogleAnswer> => ask().catch((error) => ({ type: 'error', error })),
    };
  }

  /** Prepares a sign-in for the screen that calls this, with the options of its first render. */
  function useRequest(options: GoogleRequestOptions): {
    request: GoogleRequest | null;
    prompt(): Promise<GoogleAnswer>;
  } {
    const [signIn] = useState(() => start(options));
    return signIn;
  }

  return { start, useRequest };
}

const refusal = (code: string, message = code) =>
  new CodedError(`ERR_GOOGLE_${code.toUpperCase()}`, message);

const queryOf = (values: Record<string, string>): string => String(new URLSearchParams(values));

/**
 * Reads the parameters of a return address. A code is in its query, and a token in its fragment,
 * which is never sent to a server.
 */
const paramsOf = (url: string): Record<string, string> =>
  Object.fromEntries(new URLSearchParams(url.replace(/^[^?#]*[?#]/, '').replace('#', '&')));

const randomText = () => bytesToHex(primitives.randomBytes(32));

const challengeOf = (verifier: string): string =>
  encode(primitives.sha256(utf8ToBytes(verifier)), 'base64url');
