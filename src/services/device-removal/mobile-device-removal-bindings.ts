import { currentCallState, subscribeCallState } from '@/services/call/device-store/call-store';
import { conferenceState, subscribeConference } from '@/services/conference/conference-store';
import { verifyGrant } from '@/services/crypto';
import { loadDeviceSession, publishAgain, selfDeviceState } from '@/services/e2ee/device-session';
import { storeGetAccountIK } from '@/services/store/account-calls';
import { authSnapshot, signOutRemovedDevice } from '@/state/chats';
import {
  createDeviceRemovalBindings,
  type DeviceNotices,
  type DeviceRemovalPorts,
} from './create-device-removal-bindings';

/**
 * Lets the app find out whether this device was removed from the identity. The caller's `notices`
 * tell the user what happened.
 */
export const createMobileDeviceRemovalBindings = (notices: DeviceNotices): DeviceRemovalPorts =>
  createDeviceRemovalBindings({
    ...{ authSnapshot, signOutRemovedDevice },
    ...{ loadDeviceSession, selfDeviceState, publishAgain, verifyGrant, storeGetAccountIK },
    ...{ currentCallState, subscribeCallState, conferenceState, subscribeConference },
    ...notices,
  });
