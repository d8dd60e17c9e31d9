import { expect, test } from 'vitest';
import { configureBuild } from './build-config';
import { coreConfig } from './runtime';
import { serverTimeNow } from './server-time';

test('whoever takes the time has a running core, which reads settings anew', () => {
  expect(serverTimeNow()).toBeGreaterThan(0);
  configureBuild({ NAME_BASE_URL: 'http://127.0.0.1:9/names' });
  expect(coreConfig().nameBaseUrl).toBe('http://127.0.0.1:9/names');
});
