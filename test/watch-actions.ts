import { type Locator, page, userEvent } from 'vitest/browser';

/**
 * Returns a function that tells whether the page has got a click or a key from the test, but the
 * test doesn't know yet that this is done. On a busy machine, it can take seconds.
 */
export function watchActions(): () => boolean {
  let action: 'none' | 'sent' | 'arrived' = 'none';
  const noteArrival = () => {
    if (action === 'sent') action = 'arrived';
  };
  const noteEnd = () => {
    action = 'none';
  };

  // If something covers a button, Playwright stops the click before it reaches the document, and
  // clicks again later. Until then, the click hasn't arrived.
  document.addEventListener('click', noteArrival, { capture: true });
  document.addEventListener('keydown', noteArrival, { capture: true });

  const watched = <Options extends unknown[]>(act: (...options: Options) => Promise<void>) =>
    function (this: unknown, ...options: Options): Promise<void> {
      const report = act.apply(this, options);
      const then: typeof report.then = (...next) => {
        action = 'sent';
        return report.finally(noteEnd).then(...next);
      };
      // biome-ignore lint/suspicious/noThenProperty: Vitest begins an action when it is awaited, and fails a test that forgets to.
      return Object.create(report, { then: { value: then } });
    };
  const locators: Locator = Object.getPrototypeOf(page.getByText(''));
  locators.click = watched(locators.click);
  locators.dblClick = watched(locators.dblClick);
  userEvent.keyboard = watched(userEvent.keyboard);
  return () => action === 'arrived';
}
