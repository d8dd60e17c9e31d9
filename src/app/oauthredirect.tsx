import { useEffect } from 'react';
import { View } from 'react-native';
import { goBack } from '@/navigation/go-back';

/** Long enough for the sign-in to take the answer from the link. */
const STAY_MS = 30;

/** Where the system opens the app after a sign-in in the browser. Uncovers the screen that asked. */
export default function OAuthRedirect() {
  useEffect(() => {
    const timer = setTimeout(goBack, STAY_MS);
    return () => clearTimeout(timer);
  }, []);
  return <View />;
}
