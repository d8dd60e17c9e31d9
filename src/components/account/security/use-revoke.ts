import { useEffect, useState } from 'react';
import { useT } from '@/i18n/i18n';
import { goHome, goWelcome } from '@/navigation/go-root';
import { revokeDid } from '@/services/identity';
import { holdDeviceRemovalWatch } from '@/services/identity/device-removal-watch';
import { revokeIdentityAndSwitch, useAuth } from '@/state/chats';
import { useOwnerAction } from './use-owner-action';

/**
 * Deletes the signed-in identity for good, after its owner has typed a word to confirm it and
 * signed in again.
 */
export function useRevoke() {
  const t = useT();
  const auth = useAuth();
  const [typed, setTyped] = useState('');
  const confirmWord = t('注销');
  const canConfirm = comparable(typed) === comparable(confirmWord);
  const { isRunning, start, promptProps } = useOwnerAction({
    failureTitle: '注销失败',
    staysForRetry: true,
    isFinal: true,
    async act(credential, password) {
      await revokeDid(credential, auth.did, password);
      const { kind } = await revokeIdentityAndSwitch(auth.did);
      const leave = kind === 'switched' ? goHome : goWelcome;
      leave(t('DID 已注销'));
    },
  });

  // While the identity is being deleted, the watch that signs out removed devices must wait: the
  // store reports the identity as revoked before its backup and data are deleted. If the app is
  // closed on the way, the watch signs out at the next start, and offers to delete the data on this
  // device.
  useEffect(() => (isRunning ? holdDeviceRemovalWatch() : undefined), [isRunning]);

  return {
    ...{ typed, setTyped, confirmWord, canConfirm, isRunning, promptProps },
    isWallet: auth.method === 'wallet',
    confirm: () => {
      if (canConfirm && auth.loggedIn) void start(auth);
    },
  };
}

/**
 * Makes typed words comparable, because keyboards encode accented letters in different ways, and
 * some begin with a capital.
 */
const comparable = (word: string): string => word.trim().normalize('NFC').toLowerCase();
