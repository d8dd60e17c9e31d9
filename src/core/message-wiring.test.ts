import { expect, test, vi } from 'vitest';
import { didNamed } from '../../test/did-named';

// Whichever of these modules a page or a push loads first, the message services need access to
// storage and to other services.
test.each([
  ['state/persist', () => import('@/state/persist')],
  ['core/message-wiring', () => import('./message-wiring')],
  ['core/message-core', () => import('./message-core')],
  ['core/app-core', () => import('./app-core')],
  ['diagnostics/cold-start', () => import('@/diagnostics/cold-start')],
  ['diagnostics/push-diag-log', () => import('@/diagnostics/push-diag-log')],
  ['i18n/i18n', () => import('@/i18n/i18n')],
])('the message domain has its ports when %s is loaded first', async (_, load) => {
  vi.resetModules();
  await load();
  const { beginSyncTiming, reportSyncTiming } = await import('./message-core');
  const deps = await import('./message-deps');
  const { readDiagLog } = await import('@/diagnostics/push-diag-log');
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});

  await deps.chatKv().set('test.wiring.v1', 1);
  await deps.chatSecure().set('test.wiring.v1', 'secret');
  expect(await deps.chatKv().keysWithPrefix('test.wiring.')).toEqual(['test.wiring.v1']);
  expect(await deps.chatSecure().get('test.wiring.v1')).toBe('secret');
  expect(await deps.chatRelays().restUrls()).not.toEqual([]);
  expect(await deps.chatDeviceSession().loadDeviceSession()).toBeNull();
  expect(await deps.chatPendingInbound().open(didNamed('00'))).toBeNull();
  beginSyncTiming();
  reportSyncTiming({ peers: 0 });
  const stages = (await readDiagLog()).map(({ stage }) => stage);
  expect(stages).toEqual(['cold-start', 'receive']);
  vi.restoreAllMocks();
});
