import { router } from 'expo-router';
import { useEffect, useEffectEvent, useState } from 'react';
import { newPairReceiver, type PairReceiver } from '@/components/account/pair-channel';
import { createPairSession, getPendingPair } from '@/components/account/pair-session';
import { showFailure } from '@/components/account/show-failure';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure, messageOf } from '@/lib/errors';
import { keepAwake } from '@/platform/keep-awake';
import {
  isRecoveredSession,
  refreshDeviceActive,
  saveDeviceSession,
} from '@/services/e2ee/device-session';
import { acceptPairGrant } from '@/services/identity';
import type { PairQrOffer } from '@/services/identity/pairing/pair-session';
import type { PairMessage } from '@/services/relay/pair-message';
import { prewarmRelays } from '@/services/sfu/relay-selector';
import { fetchAppVersion } from '@/services/update/fetch-app-version';
import { login } from '@/state/chats';
import type { AuthMethod } from '@/state/identity-context';

const SHOWN_MS = 120_000;
const CLOCK_TOLERANCE_MS = 10_000;

interface Code {
  offer: PairQrOffer;
  qr: string;
}

/**
 * The code that this new device shows. A signed-in device scans it to let this one into its
 * identity.
 */
export function usePairingCode() {
  const [code, setCode] = useState<Code | null>(null);
  const [isExpired, setExpired] = useState(false);
  const [isSigningIn, setSigningIn] = useState(false);

  function renew(): void {
    setCode(createPairSession(serverTimeNow()));
    setExpired(false);
    setSigningIn(false);
  }

  // The code is made only after the screen has been drawn, because creating its keys blocks for a
  // moment.
  const makeCode = useEffectEvent(renew);
  useEffect(() => {
    const timer = setTimeout(() => makeCode());
    return () => clearTimeout(timer);
  }, []);

  // A new device may not know the servers' time yet, and believes it only if two of them agree. So
  // it asks relays and name server. If its clock turns out to be slow, the code is made again,
  // because the other device would take it for expired.
  useEffect(() => {
    if (!code) return;
    const knownMs = clockLagMs();
    let isShown = true;
    const correct = () => {
      if (isShown && clockLagMs() - knownMs > CLOCK_TOLERANCE_MS) makeCode();
    };
    void prewarmRelays().then(correct);
    fetchAppVersion('android').then(correct, logFailure('[pair] no time from the name server:'));
    return () => {
      isShown = false;
    };
  }, [code]);

  useEffect(() => {
    if (!code) return;
    const timer = setTimeout(() => setExpired(true), SHOWN_MS);
    const stopWaiting = waitForGrant(code.offer, setSigningIn);
    return () => {
      clearTimeout(timer);
      stopWaiting();
    };
  }, [code]);

  // The device must not fall asleep while the code is shown. Nobody touches it, and asleep it would
  // miss the other device's answer.
  useEffect(() => (isExpired ? undefined : keepAwake('pairing')), [isExpired]);

  return { qr: code?.qr, isExpired, isSigningIn, renew };
}

/** By how much this device's clock is slow, as far as known from the servers' answers. */
const clockLagMs = (): number => serverTimeNow() - Date.now();

/** Signs in when the other device has granted access. It sends the grant several times. */
function waitForGrant(offer: PairQrOffer, setSigningIn: (isSigningIn: boolean) => void) {
  const receiver = newPairReceiver();
  let isShown = true;
  let isHandled = false;
  let hasFailed = false;

  function take(message: PairMessage): void {
    console.log('[pair] D2 收到配对授权 channelId=', message.channelId, 'handled=', isHandled);
    if (isHandled) return;
    isHandled = true;
    setSigningIn(true);
    join(offer, message, receiver, () => isShown).catch((error) => {
      if (!isShown) return;
      console.warn('[pair] D2 acceptPairGrant ✗', messageOf(error));
      isHandled = false;
      setSigningIn(false);
      // The other device repeats its permission to sign in, and each copy is tried. The user is
      // told only of the first failure.
      if (hasFailed) return;
      hasFailed = true;
      const unknown = '授权验证未通过,请重试或换一台已登录设备。';
      showFailure('登录失败', messageOf(error) ? error : unknown);
    });
  }

  receiver
    .open()
    .then(() => {
      if (isShown) receiver.listen(offer.channelId, take);
    })
    .catch(logFailure('[pair] 配对通道连接失败(忽略,仍出码):'));

  return () => {
    isShown = false;
    receiver.close().catch(logFailure('[pair] 关闭配对通道失败:'));
  };
}

async function join(
  offer: PairQrOffer,
  message: PairMessage,
  receiver: PairReceiver,
  isShown: () => boolean,
): Promise<void> {
  const checkCurrent = () => {
    if (!isShown() || serverTimeNow() >= offer.expiry) throw new Error('二维码已失效，点击刷新');
  };
  const secrets = getPendingPair();
  if (!secrets) throw new Error('二维码已失效，点击刷新');

  const { did, session, identity } = await acceptPairGrant(offer, message, secrets, checkCurrent);
  checkCurrent();
  console.log('[pair] D2 acceptPairGrant ✓ did=', did);
  await receiver.close();
  if (!isShown()) return;

  await saveDeviceSession(session, { strict: true, canReactivate: isShown });
  const { owner, walletId, creationChain } = identity ?? {};
  login(identity?.method ?? methodOf(message), did, owner, walletId, creationChain);
  if (isRecoveredSession(session)) void refreshDeviceActive();
  router.replace('/sync');
}

const METHODS: readonly AuthMethod[] = ['google', 'wallet', 'apple'];

const methodOf = ({ method }: PairMessage): AuthMethod =>
  METHODS.find((known) => known === method) ?? 'restore';
