import { type Href, router, useFocusEffect, useNavigation } from 'expo-router';
import { useCallback, useEffect, useRef, useState } from 'react';
import { FAILURE, useToast } from '@/hooks/use-toast';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { goHome, goWelcome } from '@/navigation/go-root';
import {
  releasePushForAddIdentity,
  removeIdentity,
  restorePushAfterAddIdentity,
  signOutCurrentIdentity,
  switchIdentity,
  useAuth,
} from '@/state/chats';

/** Long enough to read whose turn it is. */
const CARD_MS = 420;
/** Where pushes have to be ended first, a change takes as long as the network. */
const SLOW_MS = 200;

const OFFLINE = '网络错误，请重试';
const SWITCH_FAILED = '切换失败，请重试';

export interface SwitchCard {
  /** "taking-over": after a sign-out it is this identity's turn. */
  phase: 'switching' | 'signing-out' | 'taking-over';
  name: string;
  isDone?: boolean;
}

/** Changes between the identities of this phone. `nameOf` says what people call one. */
export function useIdentitySwitching(nameOf: (did: Did) => string) {
  const { did: signedIn } = useAuth();
  const [toast, showToast] = useToast();
  const fail = (text: string) => showToast(text, FAILURE);
  const [card, setCard] = useState<SwitchCard | null>(null);
  const [expired, setExpired] = useState<Did | null>(null);
  const startAdd = useAddIdentity(() => fail(OFFLINE));
  const isDone = card?.isDone;
  const isSwitching = useRef(false);

  useEffect(() => {
    if (!isDone) return;
    const timer = setTimeout(goHome, CARD_MS);
    return () => clearTimeout(timer);
  }, [isDone]);

  async function signOut(): Promise<void> {
    if (card) return;
    if (signedIn) setCard({ phase: 'signing-out', name: nameOf(signedIn) });
    const result = await signOutCurrentIdentity().catch(logFailure('[accounts] 退出当前身份失败:'));
    if (result?.kind === 'switched') {
      setCard({ phase: 'taking-over', name: nameOf(result.did), isDone: true });
      return;
    }
    setCard(null);
    if (result?.kind === 'welcome') goWelcome();
    else fail(result ? OFFLINE : SWITCH_FAILED);
  }

  return {
    card,
    toast,
    startAdd,
    signOut,
    /** The identity that has to sign in again before it can be switched to. */
    expired,
    forgetExpired: () => setExpired(null),

    async switchTo(did: Did): Promise<void> {
      if (isSwitching.current) return;
      isSwitching.current = true;
      const next: SwitchCard = { phase: 'switching', name: nameOf(did) };
      // Whoever went on in the app meanwhile would be in another identity's chats all at once.
      const showing = setTimeout(() => setCard(next), SLOW_MS);
      const result = await switchIdentity(did).catch(logFailure('[accounts] 切换身份失败:'));
      clearTimeout(showing);
      isSwitching.current = false;
      setCard(result === 'ok' ? { ...next, isDone: true } : null);
      if (result === 'no-session') setExpired(did);
      else if (result === 'push-unbind-failed') fail(OFFLINE);
      else if (result !== 'ok' && result !== 'same') fail(SWITCH_FAILED);
    },

    async remove(did: Did): Promise<void> {
      const wasSignedIn = didHex(did) === didHex(signedIn);
      const result = await removeIdentity(did);
      if (result === 'unknown') fail('移除失败，请重试');
      else if (result === 'push-unbind-failed') fail(OFFLINE);
      // Another device may have made it the current one meanwhile.
      else if (wasSignedIn) goHome();
    },
  };
}

/** Whose pushes are to come again. The app lock takes away the page, but not this. */
let released: Did | null = null;

/**
 * Opens a sign-in screen for a further identity. Meanwhile no pushes come for the current one; they
 * do again when the user is back without another.
 */
function useAddIdentity(onOffline: () => void) {
  const { loggedIn, did } = useAuth();
  const isAdding = useRef(false);
  const navigation = useNavigation();

  useFocusEffect(
    useCallback(() => {
      const before = released;
      released = null;
      if (before && loggedIn && didHex(did) === didHex(before)) void restorePushAfterAddIdentity();
    }, [loggedIn, did]),
  );

  /** Whether the screen was opened. */
  return async (screen: Href): Promise<boolean> => {
    if (isAdding.current) return false;
    isAdding.current = true;
    const result = await releasePushForAddIdentity().finally(() => {
      isAdding.current = false;
    });
    if (result === 'push-unbind-failed') {
      onOffline();
      return false;
    }
    // Whoever has gone on in the app meanwhile has given it up.
    if (!navigation.isFocused()) {
      void restorePushAfterAddIdentity();
      return false;
    }
    released = loggedIn ? did : null;
    router.push(screen);
    return true;
  };
}
