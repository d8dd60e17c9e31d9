import { expect, test } from 'vitest';
import { anchorLayout } from './msg-menu-anchor';

const window = { winH: 874, top: 0, bottom: 0, barH: 48, cardH: 200, mine: true };
const row = (height: number) => ({ x: 0, y: 0, width: 402, height });
const at = (barTop: number, bubbleTop: number, menuTop: number) => ({
  centered: false,
  barTop,
  bubbleTop,
  menuTop,
});

test.each([
  ['an own message', row(60), {}, at(264, 320, 388)],
  ['a received message', row(60), { mine: false }, at(235, 291, 359)],
  ['a tall message moves up', row(400), { cardH: 300 }, at(102, 158, 566)],
  ['the tallest that fits', row(586), { top: 8 }, at(16, 72, 666)],
  ['a message that doesn’t fit', row(700), {}, { centered: true }],
  ['no row', null, {}, { centered: true }],
  ['not measured yet', row(60), { cardH: 0 }, { centered: true }],
] as const)('%s', (_name, anchor, change, placement) => {
  expect(anchorLayout(anchor, { ...window, ...change })).toEqual(placement);
});
