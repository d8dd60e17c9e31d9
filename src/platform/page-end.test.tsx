import { expect, test, vi } from 'vitest';
import { keepPageFor } from './keep-page.web';

test('in Firefox, the page ends before its sockets are closed, unless the user is asked and may stay', async () => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Firefox/140.0');
  const { onPageEnd } = await import('./page-end.web');
  const listener = vi.fn();
  const stop = onPageEnd(listener);
  const leave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }));
  const write = Promise.withResolvers<void>();
  keepPageFor(write.promise);
  leave();
  expect(listener).not.toHaveBeenCalled();

  write.resolve();
  await write.promise;
  leave();
  expect(listener).toHaveBeenCalledOnce();
  stop();
  leave();
  expect(listener).toHaveBeenCalledOnce();
});
