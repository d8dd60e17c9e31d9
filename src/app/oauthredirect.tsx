import { useEffect } from 'react';
import { View } from 'react-native';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';

/** How long this page stays open, so that the sign-in can read the answer from the link first. */
const STAY_MS = 30;

/**
 * The page that the system opens after a sign-in in the browser. It closes itself and uncovers the
 * screen that started the sign-in.
 */
export default function OAuthRedirect() {
  const { whenInFront } = useFrontScreen();
  useEffect(() => {
    const timer = setTimeout(() => whenInFront(goBack), STAY_MS);
    return () => clearTimeout(timer);
  }, [whenInFront]);
  return <View />;
}
