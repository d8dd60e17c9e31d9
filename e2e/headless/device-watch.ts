import { verifyGrant } from '@/services/crypto';
import { createDeviceRemovalBindings } from '@/services/device-removal/create-device-removal-bindings';
import * as devices from '@/services/e2ee/device-session';
import {
  installDeviceRemovalWatch,
  setAppForeground,
} from '@/services/identity/device-removal-watch';
import { storeGetAccountIK } from '@/services/store/account-calls';
import { signOutRemovedDevice } from '@/state/chats';
import { identityContext } from '@/state/identity';

/** Signs out once this phone has lost its place, and says so as the app would. */
export function watchDevice(notify: (notice: string) => void): void {
  installDeviceRemovalWatch(
    createDeviceRemovalBindings({
      ...devices,
      authSnapshot: identityContext.authSnapshot,
      signOutRemovedDevice,
      verifyGrant,
      storeGetAccountIK,
      onRemoved: () => notify('设备已被移除'),
      onAccountRevoked: () => notify('该账号已注销'),
      // There are no calls yet.
      currentCallState: () => ({ phase: 'idle' }),
      conferenceState: () => ({ meetingId: '', seededFromInvite: false, conn: 'idle' }),
      subscribeCallState: () => () => {},
      subscribeConference: () => () => {},
    }),
  );
  setAppForeground(true);
}
