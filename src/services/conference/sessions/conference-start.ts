import * as runtimes from '@/services/conference/conference-runtime';
import { locateSfu } from '@/services/sfu/sfu-connection';
import { identityContext } from '@/state/identity-context';
import { createConferenceStart } from './create-conference-start';

export const startGroupMeetingWith = createConferenceStart({
  ...{ runtimes, locateSfu },
  signedInDid: () => identityContext.auth().did,
});
