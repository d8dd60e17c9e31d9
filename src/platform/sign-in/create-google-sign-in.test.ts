import { afterEach, expect, test, vi } from 'vitest';
import { primitives } from '@/platform/primitives';
import { createGoogleSignIn } from './create-google-sign-in';

const clientIds = { android: 'for-android', web: 'for-web' };

const tokenFor = (aud: string) => `e30.${btoa(JSON.stringify({ aud }))}.c2ln`;

/**
 * `answer` plays the sign-in page: it gets the request's parameters, and returns the text that is
 * appended to the return address.
 */
function setUp(
  kind: 'code' | 'id_token',
  answer: (asked: Record<string, string>) => string | 'cancel',
) {
  const signIn = createGoogleSignIn({
    authorizeUrl: 'https://google.example/authorize',
    tokenUrl: 'https://google.example/token',
    redirectUri: 'app:/oauthredirect',
    client: kind === 'code' ? 'android' : 'web',
    answer: kind,
    async openAuthBrowser(url, returnUrl) {
      const added = answer(Object.fromEntries(new URL(url).searchParams));
      return added === 'cancel'
        ? { type: 'cancel' }
        : { type: 'success', url: `${returnUrl}${added}` };
    },
  });
  return signIn.start({ clientIds, nonce: '42' });
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('in the browser the token comes back at once', async () => {
  const { request, prompt } = setUp('id_token', (asked) => {
    expect(asked).toMatchObject({ client_id: 'for-web', response_type: 'id_token', nonce: '42' });
    expect(asked.prompt).toBe('select_account');
    return `#id_token=${tokenFor('for-web')}&state=${asked.state}`;
  });
  expect(request.codeVerifier).toBeUndefined();
  expect(await prompt()).toMatchObject({ type: 'success', idToken: tokenFor('for-web') });
});

test('a phone exchanges a code, and asks for the same audience as the browser', async () => {
  let challenge = '';
  const { prompt } = setUp('code', (asked) => {
    expect(asked).toMatchObject({ client_id: 'for-android', audience: 'for-web', nonce: '42' });
    challenge = asked.code_challenge ?? '';
    return `?state=${asked.state}&code=a%2Fb`;
  });
  const exchange = vi.fn(async (_: string, init: RequestInit) => {
    const form = new URLSearchParams(String(init.body));
    expect(Object.fromEntries(form)).toMatchObject({
      client_id: 'for-android',
      audience: 'for-web',
      code: 'a/b',
      redirect_uri: 'app:/oauthredirect',
    });
    const digest = primitives.sha256(new TextEncoder().encode(form.get('code_verifier') ?? ''));
    expect(btoa(String.fromCharCode(...digest)).slice(0, 20)).toBe(
      challenge.slice(0, 20).replaceAll('-', '+').replaceAll('_', '/'),
    );
    return Response.json({ id_token: tokenFor('for-web') });
  });
  vi.stubGlobal('fetch', exchange);
  expect(await prompt()).toMatchObject({ type: 'success', idToken: tokenFor('for-web') });

  exchange.mockResolvedValue(Response.json({ error: 'invalid_grant' }, { status: 400 }));
  expect(await prompt()).toMatchObject({ type: 'error', error: { code: 'ERR_GOOGLE_EXCHANGE' } });
});

test('a token that never comes ends the sign-in', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  const answer = setUp('code', ({ state }) => `?state=${state}&code=a`).prompt();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await answer).toMatchObject({ type: 'error', error: { code: 'ERR_TIMEOUT' } });
});

test.each<[string, (state?: string) => string, object]>([
  ['closed page', () => 'cancel', { type: 'cancel' }],
  ['refusal', (state) => `#error=access_denied&state=${state}`, { type: 'cancel' }],
  [
    'fault',
    (state) => `#error=server_error&state=${state}`,
    { type: 'error', error: { code: 'ERR_GOOGLE_SERVER_ERROR' } },
  ],
  [
    'answer to another sign-in',
    () => `#id_token=${tokenFor('for-web')}&state=other`,
    { type: 'error', error: { code: 'ERR_GOOGLE_STATE_MISMATCH' } },
  ],
  [
    'token that would make another identity',
    (state) => `#id_token=${tokenFor('for-android')}&state=${state}`,
    { type: 'error', error: { code: 'ERR_GOOGLE_OTHER_AUDIENCE' } },
  ],
])('knows a %s', async (_, answer, expected) => {
  const { prompt } = setUp('id_token', ({ state }) => answer(state));
  expect(await prompt()).toMatchObject(expected);
});
