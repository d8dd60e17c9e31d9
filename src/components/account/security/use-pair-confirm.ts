import { useEffect, useRef, useState } from 'react';
import { publishPairChannel } from '@/components/account/pair-channel';
import { getScannedOffer, setScannedOffer } from '@/components/account/pair-session';
import { showFailure } from '@/components/account/show-failure';
import type { ReauthCredential } from '@/components/account/use-reauth';
import { serverTimeNow } from '@/core/server-clock';
import { useIsOpen } from '@/hooks/use-is-open';
import { t } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { goBack } from '@/navigation/go-back';
import { showAlert } from '@/platform/alert';
import type { SealedPairGrant } from '@/services/crypto';
import { endorseDeviceOidc, endorseDeviceWallet } from '@/services/identity';
import type { PairQrOffer } from '@/services/identity/pairing/pair-session';
import { isWalletId } from '@/services/wallet/wallet-spec';
import { useAuth } from '@/state/chats';
import type { AuthState } from '@/state/identity-context';
import { setTwoFactorEnabled } from '@/state/two-factor';
import { useOwnerAction } from './use-owner-action';

const FAILED = '授权失败';
const EXPIRED = '这不是有效的设备登录二维码,或已过期。请对准新设备上的登录二维码重试。';

/** Lets the device whose QR code was scanned last sign in to this identity. */
export function usePairConfirm() {
  const [offer] = useState(getScannedOffer);
  const auth = useAuth();
  const isPublishing = useRef(false);
  const [isDone, setDone] = useState(false);
  const isOpen = useIsOpen();
  useEffect(() => () => setScannedOffer(null), []);

  const { isRunning, start, cancel, promptProps } = useOwnerAction({
    failureTitle: FAILED,
    async act(credential, password, signal) {
      if (!offer) return;
      checkExpiry(offer);
      const grant = await endorse(credential, password, auth, offer);
      if (signal.aborted) return;
      // Tells the identity's other devices whether it has a two-step password. The new device needs
      // this, because it signs in by a code and is never asked for the password.
      setTwoFactorEnabled(auth.did, password !== '').catch(
        logFailure('[pair] Two-step flag not kept:'),
      );
      checkExpiry(offer);

      isPublishing.current = true;
      await publishPairChannel(grant, auth.method).finally(() => {
        isPublishing.current = false;
      });
      if (signal.aborted) return;
      setDone(true);
      showAlert(t('已授权'), t('新设备将自动登录并同步会话。'), [
        // In older browsers the Back button closes the page, but not the dialog above it. The
        // dialog's button must then not go back once more.
        { label: t('完成'), onPress: () => isOpen() && goBack() },
      ]);
    },
  });

  return {
    offer,
    isRunning: isRunning && !isDone,
    confirm() {
      if (!auth.loggedIn || !offer) return;
      // To confirm, the user has to sign in again. With an expired code, that would be for nothing.
      if (isExpired(offer)) showFailure(FAILED, EXPIRED);
      else void start(auth);
    },
    leave() {
      if (!isPublishing.current) cancel();
      goBack();
    },
    promptProps: {
      ...promptProps,
      onCancel() {
        // Cancelling does nothing while the permission to sign in is sent to the new device,
        // because that device may already have it.
        if (!isPublishing.current) promptProps.onCancel();
      },
    },
  };
}

const isExpired = ({ expiry }: PairQrOffer): boolean => expiry < serverTimeNow();

function checkExpiry(offer: PairQrOffer): void {
  if (isExpired(offer)) throw new Error(EXPIRED);
}

function endorse(
  credential: ReauthCredential,
  password: string,
  { did, walletId, creationChain }: AuthState,
  offer: PairQrOffer,
): Promise<SealedPairGrant> {
  if (credential.kind === 'wallet') {
    const meta = { walletId: isWalletId(walletId) ? walletId : undefined, creationChain };
    return endorseDeviceWallet({ ...credential, password }, did, offer, meta);
  }
  const { material, jwt, oidcKind, iss } = credential;
  return endorseDeviceOidc(material, jwt, oidcKind, iss, did, offer, password, {});
}
