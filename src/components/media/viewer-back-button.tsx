import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconChevronLeft24 } from '@/components/icons';
import { GlassSurface } from '@/components/ui/glass-surface';
import { useT } from '@/i18n/i18n';
import { C, S } from '@/theme/tokens';

const BAND = 52;
const SIDE = 44;

export function ViewerBackButton({ onPress }: { onPress: () => void }) {
  const t = useT();
  const { top } = useSafeAreaInsets();
  return (
    <View style={[styles.band, { height: BAND + top, paddingTop: top }]}>
      <Pressable role="button" aria-label={t('返回')} onPress={onPress} style={styles.button}>
        <GlassSurface whiteAlpha={0.1} blurRadius={24} glassStyle="clear" style={styles.glass}>
          <View>
            <IconChevronLeft24 color={C.white} />
          </View>
        </GlassSurface>
      </Pressable>
    </View>
  );
}

const styles = StyleSheet.create({
  band: {
    justifyContent: 'center',
    left: 0,
    paddingHorizontal: S.lg,
    pointerEvents: 'box-none',
    position: 'absolute',
    right: 0,
    top: 0,
  },
  button: { height: SIDE, width: SIDE },
  glass: {
    alignItems: 'center',
    borderColor: 'rgba(255,255,255,0.1)',
    borderRadius: SIDE / 2,
    borderWidth: 1,
    height: SIDE,
    justifyContent: 'center',
    overflow: 'hidden',
    width: SIDE,
  },
});
