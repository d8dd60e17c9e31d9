import { expect, test } from 'vitest';
import { decodeJwtClaims, decodeJwtPayload } from './jwt-payload';

const jwtOf = (payload: string) => `e30.${Buffer.from(payload).toString('base64url')}.c2ln`;

test.each([
  ['every kind of text', { name: '张三 👋 ÿ>?' }, { name: '张三 👋 ÿ>?' }],
  ['the first of several audiences', { aud: ['a', 'b'], iss: 'i' }, { aud: 'a', iss: 'i' }],
  ['only texts', { sub: 7, email: null, aud: [1], exp: 5 }, {}],
])('reads %s', (_, payload, claims) => {
  const jwt = jwtOf(JSON.stringify(payload));
  expect(decodeJwtPayload(jwt)).toEqual(payload);
  expect(decodeJwtClaims(jwt)).toEqual(claims);
});

test.each(['', 'text', 'a..b', 'a.%%%.b', jwtOf('{'), jwtOf('null'), jwtOf('"text"')])(
  'finds nothing in %j',
  (jwt) => {
    expect(decodeJwtPayload(jwt)).toBeUndefined();
    expect(decodeJwtClaims(jwt)).toEqual({});
  },
);
