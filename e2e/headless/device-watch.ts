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

/**
 * Signs out when this phone was removed from the identity or the identity was deleted. `notify`
 * gets the text that tells the user why.
 */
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
      onIdentityLost: () => notify('服务器不认识你的身份'),
      // Claims that this phone is never in a call or a meeting, because the sign-out would wait for
      // its end.
      currentCallState: () => ({ phase: 'idle' }),
      conferenceState: () => ({ meetingId: '', seededFromInvite: false, conn: 'idle' }),
      subscribeCallState: () => () => {},
      subscribeConference: () => () => {},
    }),
  );
  setAppForeground(true);
}
