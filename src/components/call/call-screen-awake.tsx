import { useEffect } from 'react';
import { keepAwake } from '@/platform/keep-awake';
import { useCallState } from '@/services/call/store/call-store';
import { useConference } from '@/services/conference/conference-store';
import { shouldKeepCallScreenAwake } from './keep-awake-rule';

/** Keeps the screen on during calls and meetings, also while the app lock covers them. */
export function CallScreenAwake() {
  const isNeeded = shouldKeepCallScreenAwake(useCallState(), useConference());
  useEffect(() => (isNeeded ? keepAwake('call') : undefined), [isNeeded]);
  return null;
}
