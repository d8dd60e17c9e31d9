import { expect, test } from 'vitest';
import { groupSlotLengths, layoutFromLengths, sectionSlotLengths } from './section-layout';

const counts = [2, 1];

test('a sectioned list has slots for headers, rows and footers', () => {
  const headerH = (section: number) => (section === 0 ? 30 : 40);
  const lengths = sectionSlotLengths({ counts, rowH: 60, sepH: 1, headerH });
  expect(lengths).toEqual([30, 61, 60, 0, 40, 60, 0]);

  const layout = layoutFromLengths(lengths);
  expect(lengths.map((_, index) => layout(index).offset)).toEqual([0, 30, 91, 151, 151, 191, 251]);
  expect(layout(4)).toEqual({ length: 40, offset: 151, index: 4 });
  expect(layout(7)).toEqual({ length: 0, offset: 251, index: 7 });
  expect(layout(-1)).toEqual({ length: 0, offset: 0, index: -1 });
});

test('a list of groups has a slot for each', () => {
  expect(groupSlotLengths({ counts, headerH: 30, rowH: 60 })).toEqual([150, 90]);
  expect(layoutFromLengths([])(0)).toEqual({ length: 0, offset: 0, index: 0 });
});
