import { View } from 'react-native';
import { AuthScreen } from '@/components/ui/screen';
import { StateIllustration } from '@/components/ui/state-illustration';
import { useT } from '@/i18n/i18n';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C } from '@/theme/tokens';

/** Shown while an identity is being recovered. */
export function LoggingIn() {
  const t = useT();
  return (
    <AuthScreen>
      <View style={{ flex: 233 }} />
      <StateIllustration
        source={STATE_ILLUSTRATION.loggingIn}
        size={229}
        resizeMode="stretch"
        title={`${t('正在登录')}...`}
        animateTitleDots
        sub="同步身份中"
        textGap={4}
        subStyle={{ color: C.textTertiary }}
      />
      <View style={{ flex: 308 }} />
    </AuthScreen>
  );
}
