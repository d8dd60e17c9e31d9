import { expect, test, vi } from 'vitest';
import { NOBODY } from '@/lib/received-values';
import { didNamed } from '../../test/did-named';
import { createIdentityContext } from './identity-context';

const ANN = didNamed('ann');

test('tells of a sign-in when asked to, and counts each', () => {
  const context = createIdentityContext();
  const told = vi.fn();
  const end = context.subscribeAuth(told);
  context.assignAuth({ loggedIn: true, did: ANN });
  expect(told).not.toHaveBeenCalled();
  context.emitAuth();
  context.notifyAuthListeners();
  end();
  context.emitAuth();
  expect(told).toHaveBeenCalledTimes(2);
  expect(context.authSnapshot()).toEqual({ loggedIn: true, did: ANN, gen: 2 });
});

test('counts each setting of the current identity', () => {
  const context = createIdentityContext();
  const told = vi.fn();
  context.subscribeCurrentIdentity(told);
  for (const did of [ANN, NOBODY, null]) context.setCurrentIdentity(did);
  expect(context.currentIdentity()).toBeNull();
  expect([context.currentIdentityGeneration(), told.mock.calls.length]).toEqual([3, 3]);
});
