import { expect, test } from 'vitest';
import { CodedError } from '@/lib/errors';
import { networkError, refusal } from '@/services/http/json-client';
import { failureText } from './show-failure';

test.each([
  ['a lost connection', networkError(new TypeError('Failed to fetch')), '网络错误，请重试'],
  ['a sign-in that is too old', refusal(401, { message: 'token expired' }), '需要重新登录'],
  ['too many tries', refusal(429, undefined), '尝试次数过多，请稍后再试'],
  ['a refusal', refusal(400, { message: 'bad proof' }), '请重试。'],
  ['a server that fails', refusal(503, { message: 'overloaded' }), '请重试。'],
  ['the engine', new TypeError('undefined is not a function'), '请重试。'],
  ['Google', new CodedError('ERR_GOOGLE_EXCHANGE', 'HTTP 400 {…}'), '请重试。'],
  ['a service of the app', new Error('当前密码不正确'), '当前密码不正确'],
])('%s is explained to people', (_, error, text) => {
  expect(failureText(error)).toBe(text);
});
