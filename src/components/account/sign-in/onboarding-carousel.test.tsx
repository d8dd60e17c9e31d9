import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openRoute } from '@/app.test/open-route';
import { carouselLayout, OnboardingCarousel } from './onboarding-carousel';
import { ONBOARDING_SLIDES } from './onboarding-slides';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['as wide as the page', { width: 402, height: 874, insets: { top: 59, bottom: 34 } }, 342],
  ['lower on a low screen', { width: 360, height: 640, insets: { top: 24, bottom: 0 } }, 291.6],
  ['gone when there is no room', { width: 360, height: 300, insets: { top: 0, bottom: 0 } }, 0],
])('the picture is %s', (_, screen, side) => {
  expect(carouselLayout(screen).pictureSide).toBeCloseTo(side);
});

test('turns its pages by itself, from the last to the first, but not under the keyboard', async () => {
  // Scrolling is turned off, because smooth scrolling needs real time and this test has a fake
  // clock.
  const scroll = vi.spyOn(Element.prototype, 'scroll').mockReturnValue();
  const Screen = () => <OnboardingCarousel slides={ONBOARDING_SLIDES} />;
  const { getByRole, getByTestId } = await openRoute(Screen, '/welcome');
  const activeDot = () =>
    [...getByTestId('dots').element().children].findIndex(({ clientWidth }) => clientWidth > 8);

  for (const page of [1, 2, 3, 0]) {
    await vi.advanceTimersByTimeAsync(2900);
    expect(activeDot()).toBe((page + 3) % 4);
    await vi.advanceTimersByTimeAsync(100);
    expect(activeDot()).toBe(page);
    expect(scroll).toHaveBeenLastCalledWith(expect.objectContaining({ left: page * 402 }));
  }
  (getByRole('region', { name: '功能介绍' }).element() as HTMLElement).focus();
  await vi.advanceTimersByTimeAsync(9000);
  expect(activeDot()).toBe(0);
});
