import { expect, test, vi } from 'vitest';
import { createAudioRouteController } from './audio-route-controller';

/**
 * `routes` says where the platform plays the sound, each time it is asked. The last one is
 * repeated.
 */
function setUp(...routes: string[]) {
  vi.useFakeTimers();
  const controller = createAudioRouteController();
  let observe = (_route: string) => {};
  const port = {
    read: vi.fn(async () => (routes.length > 1 ? routes.shift() : routes[0]) ?? 'unknown'),
    watch: (listener: (route: string) => void) => {
      observe = listener;
      return () => {};
    },
    request: vi.fn(async (_speakerOn: boolean): Promise<unknown> => undefined),
    log: vi.fn(),
  };
  const logged = () => port.log.mock.calls.map(([event]) => event);
  return { controller, port, logged, observe: (route: string) => observe(route) };
}

const settled = () => vi.advanceTimersByTimeAsync(10_000);

test('leaves the sound where it is, and is ready once the route is known', async () => {
  const { controller, port, observe } = setUp('unknown');
  controller.start(port);
  await settled();
  expect([controller.getSnapshot().ready, await controller.select(true)]).toEqual([false, false]);
  observe('speaker');
  expect(controller.getSnapshot()).toEqual({ route: 'speaker', ready: true, busy: false });
  expect(port.request).not.toHaveBeenCalled();
});

test.each([
  { platform: 'obeys at once', answers: ['earpiece'], done: true },
  {
    platform: 'wavers',
    answers: ['earpiece', 'speaker', 'speaker', 'earpiece', 'earpiece'],
    done: true,
  },
  { platform: 'does not follow', answers: ['speaker'], done: false },
])('the platform $platform', async ({ answers, done }) => {
  const { controller, port, logged } = setUp('speaker', ...answers);
  controller.start(port);
  await settled();
  const selected = controller.select(false);
  expect([controller.getSnapshot().busy, await controller.select(false)]).toEqual([true, false]);
  await settled();
  expect(await selected).toBe(done);
  expect(controller.getSnapshot().busy).toBe(false);
  expect(logged().at(-1)).toBe(done ? 'confirmed' : 'timeout');
});

test('a request without an end fails after two seconds', async () => {
  const { controller, port } = setUp('speaker');
  controller.start(port);
  await settled();
  port.request.mockReturnValue(new Promise(() => {}));
  const selected = controller.select(false);
  await settled();
  expect(await selected).toBe(false);
  expect(port.log).toHaveBeenCalledWith(
    'request-failed',
    expect.objectContaining({ error: 'AUDIO_ROUTE_API_TIMEOUT' }),
  );
  expect(controller.getSnapshot()).toEqual({ route: 'speaker', ready: true, busy: false });
});

test('what is observed counts more than a slow read, and nothing after the stop', async () => {
  const { controller, port, observe } = setUp('speaker');
  let answer = (_route: string) => {};
  port.read.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  controller.start(port);
  observe('earpiece');
  answer('speaker');
  await settled();
  expect(controller.getSnapshot().route).toBe('earpiece');

  const selected = controller.select(true);
  controller.stop();
  observe('speaker');
  await settled();
  expect([await selected, controller.getSnapshot().ready]).toEqual([false, false]);
});
