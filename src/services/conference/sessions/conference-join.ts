import * as runtimes from '@/services/conference/conference-runtime';
import { createConferenceJoin } from './create-conference-join';

export const joinGroupMeeting = createConferenceJoin({ runtimes });
