import { expect, test } from 'vitest';
import { groupInfoRows } from './group-info-rules';

test.each([
  ['the owner', 'group', { isMember: true, isOwner: true }, 'members addMember inviteLink'],
  ['a member', 'group', { isMember: true, isOwner: false }, 'members inviteLink'],
  ['a former member', 'group', { isMember: false, isOwner: false }, ''],
  ['the private owner', 'privacy', { isMember: true, isOwner: true }, 'members inviteLink'],
  ['a private member', 'privacy', { isMember: true, isOwner: false }, 'members'],
] as const)('%s can reach what is theirs', (_, kind, standing, rows) => {
  const own = groupInfoRows(kind, standing).filter(
    (row) => !['media', 'desc', 'announce'].includes(row),
  );
  expect(own.join(' ')).toBe(rows);
});
