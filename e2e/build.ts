import type { TestProject } from 'vitest/node';
import { buildWebApp } from '../scripts/build-web-app.ts';
import { bundlePhone } from './headless/bundle-phone.ts';

declare module 'vitest' {
  interface ProvidedContext {
    phoneProgram: string;
  }
}

/** Runs before the tests, so that they never meet yesterday's app. */
export default async function build({ provide, vitest }: TestProject): Promise<void> {
  provide('phoneProgram', await bundlePhone());
  // It takes a minute, and not all phones are browsers.
  const isElsewhere = (path: string) => /\/e2e\/(android|headless)\//.test(path);
  if (!vitest.state.getPaths().every(isElsewhere)) await buildWebApp();
}
