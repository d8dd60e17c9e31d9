import { useEffect } from 'react';
import { View } from 'react-native';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';

/** Long enough for the sign-in to take the answer from the link. */
const STAY_MS = 30;

/** Where the system opens the app after a sign-in in the browser. Uncovers the screen that asked. */
export default function OAuthRedirect() {
  const { whenInFront } = useFrontScreen();
  useEffect(() => {
    const timer = setTimeout(() => whenInFront(goBack), STAY_MS);
    return () => clearTimeout(timer);
  }, [whenInFront]);
  return <View />;
}
