import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { AuthScreen, Screen } from '@/components/ui/screen';
import { SettingsCard, SettingsRow } from '@/components/ui/settings-card';
import { Spinner } from '@/components/ui/spinner';
import { StateIllustration } from '@/components/ui/state-illustration';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C, S, T } from '@/theme/tokens';
import { TwoFactorForm } from './two-factor-form';
import { type TwoFactorMode, useTwoFactorChange } from './use-two-factor-change';

const TEXTS = {
  set: { title: '两步验证', working: '正在开启两步验证…', done: '两步验证已开启' },
  manage: { title: '两步验证', working: '', done: '' },
  change: { title: '修改密码', working: '正在保存…', done: '密码已修改' },
  off: { title: '关闭两步验证', working: '正在关闭两步验证…', done: '' },
};

/** Sets, changes or removes the password that a new device needs in addition to the sign-in. */
export function TwoFactorScreenImpl() {
  const change = useTwoFactorChange();
  const { mode, phase, back, leave, switchTo } = change;
  const { title, working, done } = TEXTS[mode];

  if (phase === 'working') return <Working text={working} />;
  if (phase === 'done') return <Done title={done} onPress={leave} />;
  return (
    <AuthScreen>
      <Screen title={title} onBack={back}>
        {mode === 'manage' ? (
          <Overview onChoose={switchTo} />
        ) : (
          // The key remounts the form for each mode, which focuses its first field.
          <TwoFactorForm key={mode} {...change} mode={mode} />
        )}
      </Screen>
    </AuthScreen>
  );
}

const Working = ({ text }: { text: string }) => (
  <AuthScreen style={styles.working}>
    <Spinner size="large" />
    <AppText role="status" style={styles.workingText}>
      {text}
    </AppText>
  </AuthScreen>
);

function Done({ title, onPress }: { title: string; onPress: () => void }) {
  const { bottom } = useSafeAreaInsets();
  return (
    <AuthScreen style={{ paddingBottom: bottom + S.xl, paddingHorizontal: S.xl }}>
      <StateIllustration
        source={STATE_ILLUSTRATION.twoFactorSuccess}
        title={title}
        sub="新设备登录时，需要输入此密码。"
        style={styles.done}
      />
      <PrimaryButton label="完成" onPress={onPress} />
    </AuthScreen>
  );
}

function Overview({ onChoose }: { onChoose: (mode: TwoFactorMode) => void }) {
  return (
    <View style={styles.overview}>
      <StateIllustration
        source={STATE_ILLUSTRATION.twoFactorManage}
        size={200}
        title="两步验证已开启"
        sub="登录新设备时需输入两步验证密码。"
      />
      <SettingsCard>
        <SettingsRow label="修改密码" chevron onPress={() => onChoose('change')} />
        <Pressable
          role="button"
          onPress={() => onChoose('off')}
          style={({ pressed }) => [styles.off, pressed && styles.pressed]}
        >
          <AppText style={styles.offText}>关闭两步验证</AppText>
        </Pressable>
      </SettingsCard>
    </View>
  );
}

const styles = StyleSheet.create({
  working: { alignItems: 'center', gap: S.lg, justifyContent: 'center' },
  workingText: { ...T.body, color: C.textSecondary },
  done: { flex: 1, justifyContent: 'center' },
  off: { height: 58, justifyContent: 'center', paddingHorizontal: S.lg },
  offText: { color: C.danger, fontSize: 15, lineHeight: 18 },
  pressed: { opacity: 0.6 },
  overview: { gap: S.xxl, padding: S.lg },
});
