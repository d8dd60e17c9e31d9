import { showCallNotice } from '@/services/call/device-store/call-notice';
import * as calls from '@/services/call/device-store/call-store';
import { callForeground } from '@/services/call/ringing/call-foreground';
import { sendMeetingAnswer } from '@/services/call/signals/meeting-answers';
import * as permissions from '@/services/call-media/call-permissions';
import * as control from './conference-control';
import * as runtimes from './conference-runtime';
import * as store from './conference-store';
import { createConferenceLifecycle } from './create-conference-lifecycle';
import { unfinishedMeeting } from './unfinished-meeting';

export const { installConferenceLifecycle } = createConferenceLifecycle({
  ...{ store, control, runtimes, calls, permissions, sendMeetingAnswer, showCallNotice },
  loadMedia: () => import('./conference-media'),
  foreground: callForeground,
  unfinished: unfinishedMeeting,
});
