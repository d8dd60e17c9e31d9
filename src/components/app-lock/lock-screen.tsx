import { LinearGradient } from 'expo-linear-gradient';
import { useEffect, useState } from 'react';
import { BackHandler, StatusBar, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import {
  IconLockFace40,
  IconLockFingerprint46,
  IconLockShackle23,
  LOCK_FACE_W,
  LOCK_FINGERPRINT,
  LOCK_SHACKLE_W,
} from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useBackPress } from '@/hooks/use-back-press';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { preferredBioKind } from '@/services/app-lock/biometric-vault';
import { C } from '@/theme/tokens';
import { PinDots, PinKeypad, usePinScale } from './pin-pad';
import { useUnlock } from './use-unlock';

/** Shown in place of the app until the user unlocks it. */
export function LockScreen() {
  const scale = usePinScale();
  const { top, bottom } = useSafeAreaInsets();
  const unlock = useUnlock();
  // Back leaves the app. Otherwise it would go back in the hidden pages behind the lock.
  useBackPress(true, BackHandler.exitApp);

  return (
    <LinearGradient
      colors={['#7566A0', C.inkAccent, '#332B49']}
      style={[styles.page, { paddingBottom: bottom, paddingTop: top + 52 * scale }]}
    >
      <StatusBar barStyle="light-content" />
      <IconLockShackle23 width={LOCK_SHACKLE_W * scale} />
      <AppText
        aria-live="polite"
        style={{
          color: unlock.refusal ? '#FFC7CC' : C.white,
          fontSize: 19 * scale,
          fontWeight: '500',
          lineHeight: 28 * scale,
          marginBottom: 26.2 * scale,
          marginTop: 21.6 * scale,
          textAlign: 'center',
        }}
      >
        {unlock.hint}
      </AppText>
      <PinDots tone="lock" filled={unlock.filled} error={unlock.refusal === 'wrong'} />
      <View style={{ flexGrow: 70 }} />
      <PinKeypad
        tone="lock"
        disabled={unlock.isKeypadDisabled}
        onDigit={unlock.addDigit}
        onBackspace={unlock.removeDigit}
      />
      <View style={{ flexGrow: 50 }} />
      {unlock.askBiometric && <BiometricButton onPress={unlock.askBiometric} />}
      <View style={{ flexGrow: 88 }} />
    </LinearGradient>
  );
}

function BiometricButton({ onPress }: { onPress: () => void }) {
  const t = useT();
  const scale = usePinScale();
  const [kind, setKind] = useState<'face' | 'fingerprint'>('fingerprint');
  useEffect(() => void preferredBioKind().then(setKind), []);

  return (
    <Pressable role="button" aria-label={t('使用生物识别解锁')} hitSlop={12} onPress={onPress}>
      {kind === 'face' ? (
        <IconLockFace40 width={LOCK_FACE_W * scale} />
      ) : (
        <IconLockFingerprint46 width={LOCK_FINGERPRINT * scale} />
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({ page: { alignItems: 'center', flex: 1 } });
