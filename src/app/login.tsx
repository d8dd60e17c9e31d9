import { router } from 'expo-router';
import { useEffect } from 'react';
import { ScrollView, StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AccountIcon } from '@/components/account/account-icon';
import {
  AUTH_ICON_GLYPH,
  AUTH_ICON_GOOGLE,
  AuthRow,
  AuthSection,
} from '@/components/account/sign-in/auth-rows';
import { LoggingIn } from '@/components/account/sign-in/logging-in';
import { SignInGate } from '@/components/account/sign-in/sign-in-gate';
import { useLogin } from '@/components/account/sign-in/use-login';
import { TwoFactorPrompt } from '@/components/account/two-factor-prompt';
import { WalletRows } from '@/components/account/wallet/wallet-rows';
import { IconQrcode24 } from '@/components/icons';
import { AuthScreen, Screen } from '@/components/ui/screen';
import { prefetchWalletKit } from '@/components/wallet/wallet-kit-boundary';
import { APPLE_WEB_LOGIN_ENABLED } from '@/core/build-config';
import { C, S } from '@/theme/tokens';

export default function LoginScreen() {
  return (
    <SignInGate>
      <Login />
    </SignInGate>
  );
}

function Login() {
  const { isLoggingIn, signIn, promptProps } = useLogin();
  const { bottom } = useSafeAreaInsets();
  useEffect(prefetchWalletKit, []);

  if (isLoggingIn) return <LoggingIn />;
  return (
    <AuthScreen>
      <Screen title="已有身份">
        <ScrollView contentContainerStyle={[styles.list, { paddingBottom: bottom + S.xl }]}>
          <AuthSection label="社交账号">
            <AuthRow
              icon={<AccountIcon method="google" size={AUTH_ICON_GOOGLE} />}
              title="使用 Google 账号登录"
              onPress={() => signIn('google')}
            />
            <AuthRow
              icon={<AccountIcon method="apple" size={AUTH_ICON_GLYPH} />}
              title="使用 Apple 账号登录"
              isLast
              disabled={!APPLE_WEB_LOGIN_ENABLED}
              onPress={() => signIn('apple')}
            />
          </AuthSection>
          <AuthSection label="钱包">
            <WalletRows onPress={openWallet} />
          </AuthSection>
          <AuthSection dividerAbove>
            <AuthRow
              icon={<IconQrcode24 size={AUTH_ICON_GLYPH} color={C.textSlate} />}
              title="Kelbo 登录"
              sub="登录设备扫码"
              isLast
              onPress={() => router.push('/scan')}
            />
          </AuthSection>
        </ScrollView>
      </Screen>
      <TwoFactorPrompt {...promptProps} />
    </AuthScreen>
  );
}

function openWallet(wallet: string) {
  if (wallet === 'walletconnect') router.push('/login-walletconnect');
  else router.push({ pathname: '/login-wallet', params: { wallet } });
}

const styles = StyleSheet.create({
  list: { gap: S.xl, paddingHorizontal: S.lg, paddingTop: S.md },
});
