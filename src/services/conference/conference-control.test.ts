import { expect, test, vi } from 'vitest';
import { didNamed } from '../../../test/did-named';
import { createConferenceControl } from './conference-control';

test('leaving is tried twice and never fails, and others can wait for it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const control = createConferenceControl({ noteInvited() {} });
  const leave = vi.fn(async () => Promise.reject(new Error('offline')));
  await control.sendConferenceLeave();
  control.bindConference({ leave, inviteDirect: async () => true });
  void control.sendConferenceLeave();
  control.bindConference(null);
  await control.conferenceLeaveSettled();
  expect(leave).toHaveBeenCalledTimes(2);
  expect(await control.inviteToConference(didNamed('did'), 'group')).toBe(false);
});
