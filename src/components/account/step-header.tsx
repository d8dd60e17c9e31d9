import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { BackButton, NAV_HEIGHT, NAV_SLOT } from '@/components/ui/nav-bar';
import { C, T } from '@/theme/tokens';

const STEPS = 5;

interface Props {
  /**
   * The number of the current step, of the five that create an identity with a wallet. Without it
   * only the title is shown.
   */
  n?: number;
  title: string;
  onBack?: () => void;
  isBackDisabled?: boolean;
}

export function StepHeader({ n, title, onBack, isBackDisabled }: Props) {
  return (
    <View style={styles.bar}>
      <View style={styles.slot}>
        {onBack && <BackButton onPress={onBack} disabled={isBackDisabled} />}
      </View>
      <View style={styles.texts}>
        <AppText role="heading" numberOfLines={1} style={styles.title}>
          {title}
        </AppText>
        {n && (
          <AppText raw style={styles.step}>
            {`${n}/${STEPS}`}
          </AppText>
        )}
      </View>
      <View style={styles.slot} />
    </View>
  );
}

const styles = StyleSheet.create({
  bar: { alignItems: 'center', flexDirection: 'row', height: NAV_HEIGHT, paddingHorizontal: 6 },
  slot: { width: NAV_SLOT },
  texts: { alignItems: 'center', flex: 1 },
  title: { color: C.ink, fontSize: 17, fontWeight: '500', lineHeight: 20.4 },
  step: { ...T.tiny, color: C.textSecondary },
});
