import { expect, test } from 'vitest';
import { t } from '@/i18n/i18n';
import { createConferenceAuthority } from '@/services/conference/conference-authority';
import { HOST, SELF, startGroupMeeting } from '@/services/conference/group-meeting-fixture';
import { reconnectText } from './reconnect-text';

test.each([
  ['the host is away', { connected: true }, '主持人正在重连…'],
  ['the server was away, and misses everybody', { connected: false }, '正在重连…'],
])('says who reconnects when %s', (_, self, text) => {
  const { store, session, say } = startGroupMeeting();
  createConferenceAuthority({ store }).bindConferenceAuthority({ session, resolveName: String });
  say([
    { did: SELF, ...self },
    { did: HOST, connected: false },
  ]);
  expect(reconnectText(store.conferenceState(), t)).toBe(text);
});
