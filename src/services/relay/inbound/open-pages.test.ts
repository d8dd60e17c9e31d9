import { expect, onTestFinished, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { afterOpenPages, withOpenPage } from './open-pages';

const ANN = canonicalDid('a'.repeat(32));
const BEN = canonicalDid('b'.repeat(32));

function setUp() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, 'warn').mockReturnValue();
  const merged: string[] = [];
  const merge = async (name: string, ms: number) => {
    await new Promise((resolve) => setTimeout(resolve, ms));
    merged.push(name);
  };
  return {
    merged,
    live: (peer: Did, name: string, ms: number) => afterOpenPages([peer], () => merge(name, ms)),
    page: (peer: Did, name: string, ms: number) =>
      withOpenPage([peer], async ({ noteOpened, turn }) => {
        noteOpened();
        await turn();
        await merge(name, ms);
      }),
  };
}

test('all that waits for a page keeps its order, and other people do not wait', async () => {
  const { merged, live, page } = setUp();
  void page(ANN, 'page', 100);
  await vi.advanceTimersByTimeAsync(1);
  void live(ANN, 'text', 30);
  void live(ANN, 'edit', 20);
  void page(ANN, 'next page', 10);
  void live(BEN, 'other', 10);
  await vi.advanceTimersByTimeAsync(200);
  expect(merged).toEqual(['other', 'page', 'text', 'edit', 'next page']);
});

test('a merge that hangs holds up the others once', async () => {
  const { merged, live, page } = setUp();
  void page(ANN, 'page', 60_000);
  await vi.advanceTimersByTimeAsync(1);
  void live(ANN, 'text', 30);
  void live(ANN, 'edit', 10);
  await vi.advanceTimersByTimeAsync(10_100);
  void live(ANN, 'later', 10);
  await vi.advanceTimersByTimeAsync(10);
  expect(merged).toEqual(['text', 'edit', 'later']);
});
