import { t } from '@/i18n/i18n';
import { callForeground } from '@/services/call/ringing/call-foreground';
import { showCallNotice } from '@/services/call/store/call-notice';
import * as calls from '@/services/call/store/call-store';
import * as permissions from '@/services/call-media/call-permissions';
import * as control from './conference-control';
import * as runtimes from './conference-runtime';
import * as store from './conference-store';
import { createConferenceLifecycle } from './create-conference-lifecycle';

/** A joined meeting keeps 1:1 calls from starting. */
export const meetingAsExternalCall = (
  { meetingId, seededFromInvite }: store.ConferenceState,
  hosting: boolean,
): { meetingId: string; hosting: boolean } | null =>
  meetingId && !seededFromInvite ? { meetingId, hosting } : null;

export const { installConferenceLifecycle } = createConferenceLifecycle({
  ...{ store, control, runtimes, calls, permissions, showCallNotice, t },
  loadMedia: () => import('@/boot/calls'),
  foreground: callForeground,
});
