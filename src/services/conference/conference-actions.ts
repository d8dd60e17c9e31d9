import { callActions } from '@/services/call/device-store/call-store';
import * as control from './conference-control';
import * as store from './conference-store';
import { createConferenceActions } from './create-conference-actions';
import * as sessions from './sessions/conference-sessions';
import { tellGroup } from './tell-group';

export const conferenceActions = createConferenceActions({
  ...{ store, control, sessions, callActions, tellGroup },
  loadMedia: () => import('./conference-media'),
});
