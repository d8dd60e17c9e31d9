import { expect, test } from 'vitest';
import { groupInviteQrValue, parseGroupInvite } from './group-invite-qr';

const gid = '0123456789abcdef0123456789abcdef';
const LINK = `kelbo://group/${gid}#2`;

test.each([
  [5, `kelbo://group/${gid}?count=5#2`, { gid, ver: '2', count: 5 }],
  [0, LINK, { gid, ver: '2' }],
  [-1, LINK, { gid, ver: '2' }],
  [2.5, LINK, { gid, ver: '2' }],
])('an invite to a group of %d', (count, code, invite) => {
  expect(groupInviteQrValue(LINK, count)).toBe(code);
  expect(parseGroupInvite(code)).toEqual(invite);
});

test.each([
  [`pralwen://group/${gid.toUpperCase()}#7`, { gid, ver: '7' }],
  [` kelbo://group/${gid}?count=0 `, { gid, ver: '0' }],
  [`kelbo://group/${gid}?count=${2 ** 53}`, { gid, ver: '0' }],
  [`kelbo://group/${gid}#7?count=5`, null],
  [`KELBO://group/${gid}`, null],
  [`kelbo://group/${gid}0`, null],
  [undefined, null],
])('%s', (text, invite) => {
  expect(parseGroupInvite(text)).toEqual(invite);
});
