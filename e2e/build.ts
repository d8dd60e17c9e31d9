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
  // It takes a minute, and phones without a screen don't need it.
  const isHeadless = (path: string) => path.includes('/e2e/headless/');
  if (!vitest.state.getPaths().every(isHeadless)) await buildWebApp();
}
