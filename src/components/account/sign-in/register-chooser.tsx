import { router } from 'expo-router';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AccountIcon } from '@/components/account/account-icon';
import { WalletRows } from '@/components/account/wallet/wallet-rows';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import type { OidcKind } from '@/services/identity/account-seed';
import { C, S, T } from '@/theme/tokens';
import { AUTH_ICON_GLYPH, AUTH_ICON_GOOGLE, AuthRow, AuthSection } from './auth-rows';

interface Props {
  isBusy: boolean;
  onSignIn: (kind: OidcKind) => void;
}

/** The list of accounts and wallets with which an identity can be created. */
export function RegisterChooser({ isBusy, onSignIn }: Props) {
  const { bottom } = useSafeAreaInsets();
  return (
    <View style={styles.page}>
      <ScrollView contentContainerStyle={[styles.list, { paddingBottom: bottom + S.xl }]}>
        <AuthSection label="社交账号">
          <AuthRow
            icon={<AccountIcon method="google" size={AUTH_ICON_GOOGLE} />}
            title="使用 Google 账号创建"
            onPress={() => onSignIn('google')}
          />
          <AuthRow
            icon={<AccountIcon method="apple" size={AUTH_ICON_GLYPH} />}
            title="使用 Apple 账号创建"
            isLast
            onPress={() => onSignIn('apple')}
          />
        </AuthSection>
        <AuthSection
          label="钱包"
          footer={'注册费 （0.1 USDT）\n支持 Ethereum、BNB Chain、Polygon 网络'}
        >
          <WalletRows
            onPress={(wallet) => router.push({ pathname: '/register-wallet', params: { wallet } })}
          />
        </AuthSection>
      </ScrollView>
      {isBusy && (
        <View style={styles.busy}>
          <Spinner size="large" />
          <AppText role="status" style={styles.busyText}>
            正在注册…
          </AppText>
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  list: { gap: S.xl, paddingHorizontal: S.lg, paddingTop: S.md },
  busy: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    backgroundColor: 'rgba(245, 246, 250, 0.85)',
    gap: S.lg,
    justifyContent: 'center',
  },
  busyText: { ...T.body, color: C.textSecondary },
});
