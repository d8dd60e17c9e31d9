import { useEffect, useEffectEvent, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { PageLayer } from '@/components/ui/page-layer';
import { useCover } from '@/hooks/use-cover';
import { useT } from '@/i18n/i18n';
import { appState } from '@/platform/app-state';
import { ConfColors } from '@/theme/call-design';
import { S, T } from '@/theme/tokens';

const TEXT = '已在其它设备加入会议';
const SEEN_MS = 2000;

interface Props {
  /** Whether the meeting's screen is in front. */
  focused: boolean;
  /** Called after the notice has been visible for long enough. */
  onElapsed: () => void;
}

/** A notice over the meeting's screen: the user has joined the meeting on another device. */
export function ConferenceAnsweredElsewhere({ focused, onElapsed }: Props) {
  const cover = useCover();
  const [isActive, setActive] = useState(appState.current === 'active');
  useEffect(() => appState.subscribe((state) => setActive(state === 'active')), []);

  const elapse = useEffectEvent(onElapsed);
  const isSeen = focused && isActive;
  useEffect(() => {
    if (!isSeen) return;
    const timer = setTimeout(() => elapse(), SEEN_MS);
    return () => clearTimeout(timer);
  }, [isSeen]);

  return (
    <PageLayer
      ref={cover}
      role="alertdialog"
      aria-modal
      aria-label={useT()(TEXT)}
      opening={TEXT}
      style={styles.cover}
    >
      <View style={styles.card}>
        <AppText style={styles.text}>{TEXT}</AppText>
      </View>
    </PageLayer>
  );
}

const styles = StyleSheet.create({
  cover: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    backgroundColor: 'rgba(0,0,0,0.70)',
    elevation: 100,
    zIndex: 100,
  },
  card: {
    backgroundColor: ConfColors.card,
    borderRadius: 22,
    marginTop: -204,
    maxWidth: '90%',
    paddingHorizontal: S.xl,
    paddingVertical: S.lg,
    top: '50%',
  },
  text: { ...T.bodyMedium, color: ConfColors.text, textAlign: 'center' },
});
