import { beforeEach, expect, test, vi } from 'vitest';
import { redirectSystemPath } from '@/app/+native-intent';

const log = vi.spyOn(console, 'log').mockReturnValue();
beforeEach(() => log.mockClear());

test.each([
  ['a link opens its page', 'quendaapp://chat/abc?jump=1', false, 'quendaapp://chat/abc?jump=1'],
  ['so does the one that starts the app', '/chat/abc', true, '/chat/abc'],
  ['a wallet merely comes back', 'quendaapp://', false, ''],
  ['also with an answer', 'QUENDAAPP:///?answer=1', false, ''],
  ['and by a bare path', '/', false, ''],
  ['but the app can be started so', 'quendaapp://', true, 'quendaapp://'],
  ['Apple answers the sign-in', 'QUENDAAPP:///apple-callback#y', false, ''],
  ['also when that starts the app', 'quendaapp://apple-callback?code=x', true, ''],
  ['a link that would hold up the app is ignored', `/mine?${'a&'.repeat(5000)}`, true, ''],
  ['no link turns on the camera', 'quendaapp://contact-scan', false, ''],
  ['nor does one in disguise', '/scan%2Dcamera/?a=1', true, ''],
  ['no link speaks in the app’s name', '/?a=1&n%6Ftice=Pay', true, '/?a=1'],
  ['what every object has is no parameter', '/?a=1&to%53tring=1&valueOf#b', true, '/?a=1#b'],
])('%s: %s', (_, path, initial, opened) => {
  expect(redirectSystemPath({ path, initial })).toBe(opened);
});

test('the log learns no secrets from links', () => {
  redirectSystemPath({ path: 'quendaapp://oauthredirect?code=secret\n#token', initial: false });
  const logged = log.mock.calls.flat().join(' ');
  expect(logged).toContain('oauthredirect');
  expect(logged).not.toMatch(/secret|token/);
});
