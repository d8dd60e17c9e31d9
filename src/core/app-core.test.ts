import { expect, test } from 'vitest';
import './app-core';
import { configureBuild } from './build-config';
import { coreConfig } from './runtime';

test('the core runs as soon as it is imported, and reads settings anew', () => {
  configureBuild({ NAME_BASE_URL: 'http://127.0.0.1:9/names' });
  expect(coreConfig().nameBaseUrl).toBe('http://127.0.0.1:9/names');
});
