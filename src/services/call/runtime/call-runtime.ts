import { createCallRecordWriter } from '@/services/call-media/call-record-writer';
import { appendCallRecord } from '@/state/chats';
import * as contacts from '@/state/contacts';
import * as privacyPrefs from '@/state/privacy-prefs';
import { createCallRuntimes } from './create-call-runtime';

/** This module imports everything that calls need, so it is loaded only after sign-in. */
export const { buildCallRuntime, isCurrentDevice, teardownCallRuntime } = createCallRuntimes({
  contacts,
  privacyPrefs,
  writeCallRecord: createCallRecordWriter({ appendCallRecord }),
});
