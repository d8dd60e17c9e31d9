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

/** How long the card with the new identity's name stays after the switch. */
const CARD_MS = 420;
/**
 * If switching identities takes longer than this, a card says so. It can take long because the
 * network is needed to end push notifications for the old identity.
 */
const SLOW_MS = 200;

const OFFLINE = '网络错误，请重试';
const SWITCH_FAILED = '切换失败，请重试';

export interface SwitchCard {
  /**
   * "taking-over": the signed-in identity was signed out, and another one on this phone takes its
   * place.
   */
  phase: 'switching' | 'signing-out' | 'taking-over';
  name: string;
  isDone?: boolean;
}

/**
 * Switches between the identities of this phone. `nameOf` returns an identity's name for display.
 */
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
    /** The identity that the user chose, but that has to sign in again first. */
    expired,
    forgetExpired: () => setExpired(null),

    async switchTo(did: Did): Promise<void> {
      if (isSwitching.current) return;
      isSwitching.current = true;
      const next: SwitchCard = { phase: 'switching', name: nameOf(did) };
      // If switching takes longer than `SLOW_MS`, a card covers the page and blocks input.
      // Otherwise the user could open a chat, and be in another identity's chats a moment later.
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
      // After the signed-in identity was removed, another one may have taken its place. The home
      // page then shows that identity's chats.
      else if (wasSignedIn) goHome();
    },
  };
}

/**
 * The identity whose push notifications were stopped for adding another one, and have to be
 * restored. It is kept outside the component, because the app lock unmounts the page.
 */
let released: Did | null = null;

/**
 * Opens a sign-in screen for a further identity. Push notifications for the current identity stop
 * meanwhile, and are restored if the user comes back without a new one.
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

  /** Opens the screen for registering or signing in. Resolves to false if it couldn't be opened. */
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
    // If the user has left the page meanwhile, the sign-in screen must not open on top of another
    // page.
    if (!navigation.isFocused()) {
      void restorePushAfterAddIdentity();
      return false;
    }
    released = loggedIn ? did : null;
    router.push(screen);
    return true;
  };
}
