import { Pressable, ScrollView, StyleSheet } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { PROVER_BASE_URL } from '@/core/build-config';
import { bytesToHex } from '@/services/store/bytes';
import { C, R, S, T } from '@/theme/tokens';
import { Field } from './field';
import { useProverCheck } from './use-prover-check';

/**
 * Checks whether a new identity could be created with Google. No other screen leads here; it is
 * opened by its address.
 */
export function ProveDebugScreen() {
  const { material, log, canSignIn, checkHealth, signIn } = useProverCheck();
  const { maxEpoch, randomness, salt } = material;
  return (
    <Screen title="Prover 联调" edges={['top', 'bottom']}>
      <ScrollView contentContainerStyle={styles.page}>
        <Field label="PROVER_BASE_URL" value={PROVER_BASE_URL} />
        <Field label="nonce（端上 computeNonce）" value={material.nonce} />
        <Field label="eph_pk (hex)" value={bytesToHex(material.eph.publicKey)} />
        <Field
          label="maxEpoch / randomness / salt"
          value={`${maxEpoch} / ${randomness} / ${salt}`}
        />
        <Step label="① 查 /healthz" onPress={checkHealth} />
        <Step label="② Google 登录（带 nonce）并出证明" disabled={!canSignIn} onPress={signIn} />
        <Field label="结果 / 日志" value={log} />
      </ScrollView>
    </Screen>
  );
}

interface StepProps {
  label: string;
  disabled?: boolean;
  onPress: () => void;
}

const Step = ({ label, disabled, onPress }: StepProps) => (
  <Pressable
    role="button"
    disabled={disabled}
    onPress={onPress}
    style={({ pressed }) => [styles.step, (disabled || pressed) && styles.dim]}
  >
    <AppText style={styles.label}>{label}</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  page: { gap: S.md, padding: S.lg },
  step: {
    alignItems: 'center',
    backgroundColor: C.inkAccent,
    borderRadius: R.md,
    height: 46,
    justifyContent: 'center',
  },
  dim: { opacity: 0.5 },
  label: { ...T.hintMedium, color: C.white },
});
