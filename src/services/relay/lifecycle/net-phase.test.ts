import { expect, test, vi } from 'vitest';
import { createNetPhase } from './net-phase';

test('connected once every step is', () => {
  const markColdStart = vi.fn();
  const { noteNetStep, resetNetPhase, getNetPhase, subscribeNetPhase } = createNetPhase({
    markColdStart,
  });
  const seen: string[] = [];
  subscribeNetPhase(() => seen.push(getNetPhase()));
  resetNetPhase();
  noteNetStep('waku', 'fail');
  noteNetStep('waku', 'fail');
  noteNetStep('store', 'ok');
  noteNetStep('waku', 'ok');
  noteNetStep('blocks', 'ok');
  resetNetPhase();
  const connecting = 'connecting';
  expect(seen).toEqual([connecting, 'failed', 'failed', connecting, 'connected', connecting]);
  expect(markColdStart.mock.calls).toEqual([['netFailed'], ['netFailed'], ['netReady']]);
});
