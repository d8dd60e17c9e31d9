import { callActions } from '@/services/call/device-store/call-store';
import { broadcastGroupMeetingRecord } from '@/state/chats';
import * as control from './conference-control';
import * as store from './conference-store';
import { createConferenceActions } from './create-conference-actions';
import * as sessions from './sessions/conference-sessions';

export const conferenceActions = createConferenceActions({
  ...{ store, control, sessions, callActions, broadcastGroupMeetingRecord },
  loadMedia: () => import('./conference-media'),
});
