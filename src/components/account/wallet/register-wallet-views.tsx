import { Pressable, StyleSheet, View } from 'react-native';
import { PAY_NETS } from '@/components/account/pay-nets';
import { StepHeader } from '@/components/account/step-header';
import { IconCheck20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { MiddleCutText } from '@/components/ui/middle-cut-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { StateIllustration } from '@/components/ui/state-illustration';
import type { SessionNetwork } from '@/services/wallet/wallet-networks';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C, FontFamily, R, S, T } from '@/theme/tokens';

interface NetworkChoiceProps {
  networks: readonly SessionNetwork[];
  network: SessionNetwork | undefined;
  selectNetwork: (network: SessionNetwork) => void;
  isChecking: boolean;
  checkExisting: () => void;
  back: () => void;
}

/**
 * Lets the user choose on which network to pay for the new identity. The wallet's address is the
 * same on all of them, and will own the identity.
 */
export function NetworkChoiceView(props: NetworkChoiceProps) {
  return (
    <>
      <StepHeader n={1} title="选择钱包" onBack={props.back} />
      <View style={styles.body}>
        <StateIllustration
          source={STATE_ILLUSTRATION.walletDetect}
          sub="选择创建DID的钱包地址"
          subStyle={styles.hint}
        />
        <View role="radiogroup" style={styles.networks}>
          {props.networks.map((network) => (
            <NetworkRow
              key={network.chainId}
              network={network}
              isSelected={network === props.network}
              onPress={() => props.selectNetwork(network)}
            />
          ))}
        </View>
      </View>
      <PrimaryButton
        label="继续"
        loading={props.isChecking}
        onPress={props.checkExisting}
        style={styles.button}
      />
    </>
  );
}

interface NetworkRowProps {
  network: SessionNetwork;
  isSelected: boolean;
  onPress: () => void;
}

function NetworkRow({ network, isSelected, onPress }: NetworkRowProps) {
  const { icon: Icon, color } = PAY_NETS[network.payNet];
  return (
    <Pressable
      role="radio"
      aria-checked={isSelected}
      onPress={onPress}
      style={[styles.network, isSelected && styles.selected]}
    >
      <View style={[styles.mark, { backgroundColor: color }]}>
        <Icon />
      </View>
      <View style={styles.texts}>
        <AppText raw style={styles.label}>
          {network.label}
        </AppText>
        <MiddleCutText style={styles.address}>{network.address}</MiddleCutText>
      </View>
      {isSelected && <IconCheck20 color={C.inkAccent} />}
    </Pressable>
  );
}

export function UnrecognizedView({ onBack }: { onBack: () => void }) {
  return (
    <>
      <StepHeader n={1} title="选择钱包" onBack={onBack} />
      <View style={styles.body}>
        <StateIllustration
          source={STATE_ILLUSTRATION.walletUnrecognized}
          title="无可识别地址，请检查钱包"
        />
      </View>
      <PrimaryButton label="返回" onPress={onBack} style={styles.button} />
    </>
  );
}

export function SignatureView({ onSign, onBack }: { onSign: () => void; onBack: () => void }) {
  return (
    <>
      <StepHeader n={4} title="创建 DID 身份" onBack={onBack} />
      <View style={styles.body}>
        <StateIllustration
          source={STATE_ILLUSTRATION.walletSign}
          size={300}
          sub="钱包签名生成通讯密钥"
          subStyle={styles.hint}
        />
      </View>
      <PrimaryButton label="签名" onPress={onSign} style={styles.button} />
    </>
  );
}

const styles = StyleSheet.create({
  body: { flex: 1, gap: S.xl, justifyContent: 'center', paddingHorizontal: S.xl },
  hint: { ...T.body, color: C.textSecondary },
  networks: { gap: S.md },
  network: {
    alignItems: 'center',
    borderColor: C.borderStrong,
    borderRadius: R.lg,
    borderWidth: 1,
    flexDirection: 'row',
    gap: S.md,
    height: 64,
    paddingHorizontal: S.lg,
  },
  selected: { borderColor: C.inkAccent },
  mark: {
    alignItems: 'center',
    borderRadius: 14,
    height: 28,
    justifyContent: 'center',
    width: 28,
  },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  label: { ...T.bodyMedium, color: C.ink },
  address: { ...T.tinyMono, color: C.textSecondary, fontFamily: FontFamily.monoRegular },
  button: { marginBottom: S.xl, marginHorizontal: S.xl, marginTop: S.lg },
});
