import { afterEach, beforeEach, expect, type Mock, test, vi } from 'vitest';
import { type AppCorePorts, createAppCore, messageStateOf } from './create-app-core';
import { coreConfig, coreLog, coreTranslate } from './runtime';

let warn: Mock;
beforeEach(() => {
  warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const running: ReturnType<typeof createAppCore>[] = [];
afterEach(async () => {
  for (const core of running.splice(0)) await core.stop().catch(() => {});
  warn.mockRestore();
});

function setUp(ports: Partial<AppCorePorts> = {}) {
  const trace = vi.fn();
  const config = { proverBaseUrl: '', nameBaseUrl: '' } as AppCorePorts['config'];
  const core = createAppCore({ config, log: { trace }, ...ports });
  running.push(core);
  return { core, config, trace };
}

test('lends its ports to the process while it runs', async () => {
  expect(coreConfig).toThrow(expect.objectContaining({ code: 'ERR_CORE_NOT_STARTED' }));
  expect(coreTranslate()('你好')).toBe('你好');
  coreLog().trace('lost', {});

  const { core, config, trace } = setUp({ translate: (text) => `<${text}>` });
  core.start();
  core.start();
  expect(coreConfig()).toBe(config);
  expect(coreTranslate()('你好')).toBe('<你好>');
  coreLog().trace('kept', { n: 1 });
  expect(trace.mock.calls).toEqual([['kept', { n: 1 }]]);

  await core.stop();
  expect(coreConfig).toThrow();
});

test('the newest core serves, also after an older one stops', async () => {
  const older = setUp();
  const newer = setUp();
  older.core.start();
  newer.core.start();
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('被新实例接管'));
  await older.core.stop();
  expect(coreConfig()).toBe(newer.config);
});

test('a log that fails disturbs nobody', () => {
  const trace = () => {
    throw new Error('full');
  };
  setUp({ log: { trace } }).core.start();
  coreLog().trace('event', {});
  expect(warn).toHaveBeenCalledOnce();
});

test('tells of its start and stop while its ports are there', async () => {
  const { core, trace } = setUp();
  const told: string[] = [];
  core.on('started', () => {
    throw new Error('broken');
  });
  core.on('started', () => told.push(`started ${coreConfig() !== undefined}`));
  core.on('stopped', () => told.push(`${core.state} ${coreConfig() !== undefined}`));
  core.on('stopped', () => told.push('removed'))();

  core.start();
  await core.stop();
  expect(told).toEqual(['started true', 'stopped true']);
  expect(trace).toHaveBeenCalledWith('core.listener_failed', {
    event: 'started',
    message: 'broken',
  });
});

test('releases everything at the stop, the newest first', async () => {
  const { core } = setUp();
  const released: string[] = [];
  const failure = new Error('stuck');
  const dispose = (name: string) => async () => void released.push(name);
  core.addDisposer('a', dispose('a'));
  core.addDisposer('b', () => Promise.reject(failure));
  const releaseC = core.addDisposer('c', dispose('c'));
  core.addDisposer('d', () => {
    expect(() => core.addDisposer('late', dispose('late'))).toThrow(/「late」/);
    void core.stop();
  });
  await Promise.all([releaseC(), releaseC()]);

  const stop = core.stop();
  expect(core.stop()).toBe(stop);
  await expect(stop).rejects.toMatchObject({
    code: 'ERR_CORE_STOP_FAILED',
    message: '[ERR_CORE_STOP_FAILED] 1 个资源释放失败(其余已释放):b',
    causes: [failure],
  });
  await releaseC();
  expect(released).toEqual(['c', 'a']);
  expect(core.start).toThrow(expect.objectContaining({ code: 'ERR_CORE_STOPPED' }));
});

test('follows account and app state until its stop', async () => {
  const ended: string[] = [];
  const account = {
    currentDid: () => 'did:zq:1',
    onChange: () => () => void ended.push('account'),
  };
  const lifecycle = { state: 'active', onChange: () => () => void ended.push('lifecycle') };
  const { core } = setUp({ account, lifecycle });
  expect([core.currentDid(), core.appState()]).toEqual(['did:zq:1', 'active']);

  core.onAccountChange(() => {});
  core.onLifecycleChange(() => {})();
  expect(ended).toEqual(['lifecycle']);
  await core.stop();
  expect(ended).toEqual(['lifecycle', 'account']);
  expect(() => core.onAccountChange(() => {})).toThrow();
  expect(ended).toHaveLength(3);
});

test('names what it was built without', () => {
  const { core } = setUp();
  const missing = expect.objectContaining({ code: 'ERR_CORE_PORT_MISSING' });
  expect(core.currentDid).toThrow(missing);
  expect(core.appState).toThrow(missing);
  expect(() => messageStateOf({})).toThrow(missing);
});
