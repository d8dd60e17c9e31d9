import { expect, test } from 'vitest';
import { composeDeviceLabel } from './device-label';

test.each([
  ['Android', '14', 'M2101', 'Android 14 · M2101'],
  ['brand/name:14', ' 14 ', null, 'Android 14'],
  [' ', '14', 'M2101', 'M2101'],
  [null, null, null, '设备'],
])('%j, %j and %j', (osName, osVersion, modelName, label) => {
  expect(composeDeviceLabel(osName, osVersion, modelName)).toBe(label);
});
