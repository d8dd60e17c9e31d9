import { expect, test, vi } from 'vitest';
import { createIdentityContext } from './identity-context';

test('tells of a sign-in when asked to, and counts each', () => {
  const context = createIdentityContext();
  const told = vi.fn();
  const end = context.subscribeAuth(told);
  context.assignAuth({ loggedIn: true, did: 'did:zq:1' });
  expect(told).not.toHaveBeenCalled();
  context.emitAuth();
  context.notifyAuthListeners();
  end();
  context.emitAuth();
  expect(told).toHaveBeenCalledTimes(2);
  expect(context.authSnapshot()).toEqual({ loggedIn: true, did: 'did:zq:1', gen: 2 });
});

test('counts each setting of the current identity', () => {
  const context = createIdentityContext();
  const told = vi.fn();
  context.subscribeCurrentIdentity(told);
  for (const did of [' did:zq:1 ', '   ', null]) context.setCurrentIdentity(did);
  expect(context.currentIdentity()).toBeNull();
  expect([context.currentIdentityGeneration(), told.mock.calls.length]).toEqual([3, 3]);
});
