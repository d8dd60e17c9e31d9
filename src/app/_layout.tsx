import '@/boot/layout-start';
import { useFonts } from 'expo-font';
import { Stack } from 'expo-router';
import * as SplashScreen from 'expo-splash-screen';
import { useEffect } from 'react';
import { I18nProvider } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { APP_FONTS } from '@/theme/app-fonts';
import { C } from '@/theme/tokens';

SplashScreen.preventAutoHideAsync().catch(logFailure('[layout] 启动画面无法保持：'));

export default function RootLayout() {
  const [fontsLoaded, fontsError] = useFonts(APP_FONTS);
  // Without them texts still show, in the system's font.
  const settled = fontsLoaded || fontsError !== null;

  useEffect(() => {
    if (settled) SplashScreen.hide();
  }, [settled]);

  if (!settled) return null;
  return (
    <I18nProvider>
      <Stack screenOptions={{ headerShown: false, contentStyle: { backgroundColor: C.bgPage } }} />
    </I18nProvider>
  );
}
