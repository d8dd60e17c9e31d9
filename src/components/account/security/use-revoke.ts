import { useEffect, useState } from 'react';
import { useT } from '@/i18n/i18n';
import { goHome, goWelcome } from '@/navigation/go-root';
import { revokeDid } from '@/services/identity';
import { holdDeviceRemovalWatch } from '@/services/identity/device-removal-watch';
import { revokeIdentityAndSwitch, useAuth } from '@/state/chats';
import { useOwnerAction } from './use-owner-action';

/** Ends the signed-in identity for good, once its owner has typed a word and signed in anew. */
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

  // The store says that the identity is gone before its backup and data are. But if the page was
  // loaded anew on the way, nobody else cleans up.
  useEffect(() => (isRunning ? holdDeviceRemovalWatch() : undefined), [isRunning]);

  return {
    ...{ typed, setTyped, confirmWord, canConfirm, isRunning, promptProps },
    isWallet: auth.method === 'wallet',
    confirm: () => {
      if (canConfirm && auth.loggedIn) void start(auth);
    },
  };
}

/** Keyboards write letters with accents in several ways, and begin with a capital or not. */
const comparable = (word: string): string => word.trim().normalize('NFC').toLowerCase();
