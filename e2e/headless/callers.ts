import { expect } from 'vitest';
import type { Person } from './person.ts';

export const SLOW = { timeout: 40_000 };

export const expectPhase = (phase: string, ...people: Pick<Person, 'phone'>[]) =>
  Promise.all(
    people.map(({ phone }) =>
      expect.poll(async () => (await phone.ownCall()).phase, SLOW).toBe(phase),
    ),
  );

/** One person calls the other, who answers. */
export async function startTalk(caller: Person, callee: Person): Promise<void> {
  await caller.phone.call(callee.did);
  await expectPhase('ringing', callee);
  await callee.phone.answer();
  await expectPhase('connected', caller, callee);
}

/**
 * Expects that neither person is in a call or its media room any more, and that the records of
 * their calls with each other have these results. Pass the results in alphabetical order.
 */
export async function expectEnd(people: [Person, Person], ...results: string[]): Promise<void> {
  await expectPhase('idle', ...people);
  const [one, other] = people;
  for (const [{ phone }, { did }] of [people, [other, one] as const]) {
    expect(await phone.isInRoom()).toBe(false);
    const recorded = async () => (await phone.callRecords(did)).map(({ result }) => result).sort();
    await expect.poll(recorded, SLOW).toEqual(results);
  }
}
