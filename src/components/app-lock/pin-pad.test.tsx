import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { PinKeypad } from './pin-pad';

test('with very large texts, a press still reaches the key under the finger', async () => {
  const { getByRole, getByText } = await render(
    <PinKeypad tone="lock" onDigit={() => {}} onBackspace={() => {}} />,
  );
  // The largest size on iPhones makes lines three times as high.
  for (const digit of getByText(/\d/).elements() as HTMLElement[]) digit.style.lineHeight = '240px';
  for (const key of getByRole('button').elements()) {
    const { x, y, width, height } = key.getBoundingClientRect();
    const pressed = document.elementFromPoint(x + width / 2, y + height / 2);
    expect(key.contains(pressed)).toBe(true);
  }
});
