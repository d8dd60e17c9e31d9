import { buildWebApp } from '../scripts/build-web-app.ts';

/** Runs before the tests, so that they never meet yesterday's app. */
export default async function build(): Promise<void> {
  await buildWebApp();
}
