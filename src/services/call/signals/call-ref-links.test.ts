import { expect, test, vi } from 'vitest';
import { didNamed } from '../../../../test/did-named';
import { CALL_REF_LINK_CAPACITY, createCallRefLinks } from './call-ref-links';

const LONE_PUSH = {
  decodedKind: 'other',
  pushedCount: 1,
  freshInviteMeetingId: 'meeting',
} as const;

test('a call goes by both of its names', () => {
  const links = createCallRefLinks();
  const changed = vi.fn();
  links.subscribeCallRefLinks(() => {
    throw new Error('broken');
  });
  links.subscribeCallRefLinks(changed);
  const warn = vi.spyOn(console, 'warn').mockReturnValue();

  links.linkCallRef('ref', 'meeting');
  links.linkCallRef('ref', 'meeting');
  links.linkCallRef('', 'meeting');
  expect([changed, warn].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);

  const names = [
    ['ref', 'meeting'],
    ['meeting', 'ref'],
    ['x', 'x'],
    ['ref', 'x'],
    ['', ''],
  ] as const;
  expect(names.map(([a, b]) => links.sameCallRef(a, b))).toEqual([true, true, true, false, false]);
});

test('drops the oldest links, and all of another identity', () => {
  const links = createCallRefLinks();
  links.bindCallRefLinkAccount(didNamed('1'));
  for (let count = 0; count < CALL_REF_LINK_CAPACITY; count += 1)
    links.linkCallRef(`${count}`, 'a');
  links.linkCallRef('0', 'b');
  const before = links.snapshotCallRefLinks();
  links.linkCallRef('new', 'a');
  expect(['0', '1', '2'].map(links.callRefLink)).toEqual(['b', null, 'a']);
  expect([before.has('new'), before.has('1')]).toEqual([false, true]);

  links.bindCallRefLinkAccount(didNamed('1'));
  expect(links.callRefLink('new')).toBe('a');
  links.bindCallRefLinkAccount(null);
  expect(links.snapshotCallRefLinks().size).toBe(0);
});

test.each([
  ['a lone push', LONE_PUSH, 'meeting'],
  ['a call signal', { ...LONE_PUSH, decodedKind: 'call' }, null],
  ['a message that did not open', { ...LONE_PUSH, decodedKind: null }, null],
  ['one of two pushes', { ...LONE_PUSH, pushedCount: 2 }, null],
  ['no invite', { ...LONE_PUSH, freshInviteMeetingId: null }, null],
] as const)('takes a push for that of the ringing invite: %s', (_name, facts, meetingId) => {
  const links = createCallRefLinks();
  expect(links.resolvePushedRef('ref', facts)).toBe(meetingId);
  expect(links.callRefLink('ref')).toBe(meetingId);
  links.linkCallRef('ref', 'known');
  expect(links.resolvePushedRef('ref', facts)).toBe('known');
});
