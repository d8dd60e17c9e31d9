import { expect, test } from 'vitest';
import * as driver from './database';
import { cases } from './database.cases';

for (const [name, { run, expected }] of Object.entries(cases)) {
  test(name, async () => expect(await run(driver)).toEqual(expected));
}
