import { Redirect, router } from 'expo-router';
import { useEffect } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { OnboardingCarousel } from '@/components/account/sign-in/onboarding-carousel';
import { ONBOARDING_SLIDES } from '@/components/account/sign-in/onboarding-slides';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { RouteNotice } from '@/components/ui/route-notice';
import { firstPageShown } from '@/platform/first-page';
import { prepareHashes } from '@/services/identity/zk-material';
import { useAuth } from '@/state/chats';
import * as L from '@/theme/layout';
import { FontFamily } from '@/theme/tokens';

/** The first page on a phone without an identity, also after signing out of the last one. */
export default function WelcomeScreen() {
  const { loggedIn } = useAuth();
  const { top, bottom } = useSafeAreaInsets();
  useEffect(() => void firstPageShown().then(prepareHashes), []);
  if (loggedIn) return <Redirect href="/" />;

  return (
    <View style={[styles.page, { paddingTop: top }]}>
      <OnboardingCarousel slides={ONBOARDING_SLIDES} />
      <View style={styles.gap} />
      <View style={[styles.buttons, { paddingBottom: L.bottomGap(L.BOTTOM_GAP, bottom) }]}>
        <PrimaryButton
          label="创建身份"
          onPress={() => router.push('/register')}
          height={L.BTN_H}
          radius={L.BTN_RADIUS}
          fontSize={L.BTN_TEXT_SIZE}
        />
        <Pressable
          role="button"
          onPress={() => router.push('/login')}
          style={({ pressed }) => [styles.outlined, pressed && styles.pressed]}
        >
          <AppText style={styles.outlinedText}>已有身份</AppText>
        </Pressable>
      </View>
      <RouteNotice />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  gap: { flex: 1 },
  buttons: { gap: L.BTN_GAP, paddingHorizontal: L.SCREEN_PAD },
  outlined: {
    alignItems: 'center',
    backgroundColor: L.BTN_LINE_BG,
    borderColor: L.BTN_LINE_BORDER,
    borderRadius: L.BTN_RADIUS,
    borderWidth: 1,
    height: L.BTN_H,
    justifyContent: 'center',
  },
  pressed: { opacity: 0.85 },
  outlinedText: {
    color: L.BTN_LINE_TEXT,
    fontFamily: FontFamily.medium,
    fontSize: L.BTN_TEXT_SIZE,
    lineHeight: L.BTN_TEXT_LH,
  },
});
