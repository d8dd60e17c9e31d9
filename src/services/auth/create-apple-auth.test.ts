import { expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import type { AuthBrowserAnswer } from '@/platform/sign-in/auth-browser';
import { createAppleAuth } from './create-apple-auth';
import { createAppleCredentialAdapter } from './credential-adapters';

const NONCE = 'one/nonce';
const RETURN_URL = 'quendaapp://apple-callback';
const webLogin = {
  authorizeUrl: 'https://apple.example/authorize',
  servicesId: 'com.example.services',
  redirectUri: 'https://app.example/apple?a=1',
};

function setUp(answer: AuthBrowserAnswer | Error, login: typeof webLogin | null = webLogin) {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const openAuthBrowser = vi.fn(async (_url: string) => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const apple = createAppleAuth({ webLogin: login, returnUrl: RETURN_URL, openAuthBrowser });
  return { openAuthBrowser, connect: createAppleCredentialAdapter(apple.signInWithApple) };
}

const success = (query: string): AuthBrowserAnswer => ({
  type: 'success',
  url: `${RETURN_URL}${query}`,
});

test('asks Apple for a token with the nonce', async () => {
  const { openAuthBrowser, connect } = setUp(success('?state=one%2Fnonce&flag&id_token=a.b.c'));
  expect(await connect(NONCE)).toEqual({ kind: 'apple', idToken: 'a.b.c' });
  expect(openAuthBrowser).toHaveBeenCalledWith(
    'https://apple.example/authorize?response_type=code%20id_token&response_mode=form_post' +
      '&client_id=com.example.services&redirect_uri=https%3A%2F%2Fapp.example%2Fapple%3Fa%3D1' +
      '&scope=name%20email&state=one%2Fnonce&nonce=one%2Fnonce',
    RETURN_URL,
  );
});

test.each<[string, AuthBrowserAnswer | Error]>([
  ['the browser was closed', { type: 'cancel' }],
  ['the browser fails', new Error('no browser')],
  ['nothing came back', success('')],
  ['the answer belongs to another sign-in', success('?state=other&id_token=a.b.c')],
  ['the state is damaged', success('?state=one%2Fnonce%&id_token=a.b.c')],
  ['there is no token', success('?state=one%2Fnonce&id_token=')],
])('gives nothing when %s', async (_, answer) => {
  expect(await setUp(answer).connect(NONCE)).toBeNull();
});

test('takes the answer from a page that an earlier attempt has left open', async () => {
  const { openAuthBrowser, connect } = setUp({ type: 'dismiss' });
  expect(await connect(NONCE)).toBeNull();
  const state = new URL(openAuthBrowser.mock.lastCall?.[0] ?? '').searchParams.get('state');
  openAuthBrowser.mockResolvedValue(success(`?state=${state}&id_token=a.b.c`));
  expect(await connect(NONCE)).toEqual({ kind: 'apple', idToken: 'a.b.c' });
});

test('says when the browser keeps the page closed', async () => {
  const blocked = new CodedError('ERR_POPUP_BLOCKED', 'blocked');
  await expect(setUp(blocked).connect(NONCE)).rejects.toBe(blocked);
});

test('never opens a browser where Apple is not set up', async () => {
  const { openAuthBrowser, connect } = setUp(success('?state=one%2Fnonce&id_token=a'), null);
  expect(await connect(NONCE)).toBeNull();
  expect(openAuthBrowser).not.toHaveBeenCalled();
});
