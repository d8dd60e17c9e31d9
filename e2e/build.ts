import type { TestProject } from 'vitest/node';
import { buildWebApp } from '../scripts/build-web-app.ts';
import { bundlePhone } from './headless/bundle-phone.ts';

declare module 'vitest' {
  interface ProvidedContext {
    phoneProgram: string;
  }
}

/** Builds the app before the tests, so that they never use an old build. */
export default async function build({ provide, vitest }: TestProject): Promise<void> {
  provide('phoneProgram', await bundlePhone());
  // The web app is built only if some tests need a browser, because that takes a minute.
  const isElsewhere = (path: string) => /\/e2e\/(headless|phones)\//.test(path);
  if (!vitest.state.getPaths().every(isElsewhere)) await buildWebApp();
}
