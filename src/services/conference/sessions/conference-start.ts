import * as runtimes from '@/services/conference/conference-runtime';
import { locateSfu } from '@/services/sfu/sfu-connection';
import { createConferenceStart } from './create-conference-start';

export const startGroupMeetingWith = createConferenceStart({ runtimes, locateSfu });
