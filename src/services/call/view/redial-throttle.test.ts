import { expect, test } from 'vitest';
import { createRedialThrottle } from './redial-throttle';

test('two calls at once, then one every three seconds', () => {
  const throttle = createRedialThrottle();
  throttle.note('ada', 0);
  expect(throttle.check('ada', 0)).toEqual({ ok: true });
  throttle.note('ada', 1000);
  expect(throttle.check('ada', 2000)).toEqual({ ok: false, waitMs: 1000 });
  expect(throttle.check('ada', 3000)).toEqual({ ok: true });
  expect(throttle.check('ben', 2000)).toEqual({ ok: true });
  throttle.reset();
  expect(throttle.check('ada', 2000)).toEqual({ ok: true });
});
