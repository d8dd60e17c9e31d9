import { useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import {
  IconPause24,
  IconPlayFill24,
  IconPlayTri16,
  IconSend24,
  IconTrash24,
} from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { GlassSurface } from '@/components/ui/glass-surface';
import { Spinner } from '@/components/ui/spinner';
import { useBackPress } from '@/hooks/use-back-press';
import { useT } from '@/i18n/i18n';
import { clipTime } from '@/lib/talk-time';
import { keyboard } from '@/platform/input/keyboard';
import { keepAwake } from '@/platform/keep-awake';
import { prefetchRecorder } from '@/platform/media/audio-recorder';
import { Pressable } from '@/platform/views/pressable';
import { barCount, resample, tailWindow, WAVE_BAR } from '@/services/chat/view/voice-levels';
import type { RecordingMishap } from '@/services/chat/voice-recording';
import { bottomGap } from '@/theme/layout';
import { C, Glass, S } from '@/theme/tokens';
import { ComposerAction, ComposerToggle, RECORD_GRADIENT } from './composer-button';
import { useVoiceRecording } from './hooks/use-voice-recording';

const BUTTON = 48;
const PILL_H = 46;
const WAVE_H = 24;

interface Props {
  /**
   * Recording starts as soon as this is true, unless the app lock has interrupted an earlier
   * recording. That one is shown then.
   */
  visible: boolean;
  /**
   * Whether a call or meeting uses the microphone. This ends the recording. What was recorded can
   * be sent afterwards.
   */
  blocked?: boolean;
  /** Called if the user tries to send while `blocked`. */
  onBlocked: () => void;
  onSend: (fileUri: string, durationMs: number) => void;
  /** Also called if the recording was shorter than a second, or has failed. */
  onCancel: (mishap?: RecordingMishap) => void;
  onNoPermission?: () => void;
}

/** Replaces the text field while a voice note is recorded. */
export function VoiceRecorder({ visible, ...props }: Props) {
  useEffect(prefetchRecorder, []);
  return visible ? <RecorderPanel {...props} /> : null;
}

function RecorderPanel({ blocked = false, ...props }: Omit<Props, 'visible'>) {
  const { onBlocked, onSend, onCancel } = props;
  const onNoPermission = props.onNoPermission ?? (() => onCancel());
  const t = useT();
  const bottomSpace = bottomGap(16, useSafeAreaInsets().bottom);
  const recording = useVoiceRecording({ onSend, onCancel, onNoPermission }, blocked);
  const { phase } = recording;
  const isRecording = phase === 'recording';
  useBackPress(true, recording.discard);
  // Nobody touches the screen while speaking. Most phones would turn it off after 30 seconds, and
  // that pauses the recording.
  useEffect(() => (isRecording ? keepAwake('recording') : undefined), [isRecording]);
  const pause = useRef<View>(null);

  // Moves the focus to the pause button, because the record button that had it has just
  // disappeared.
  useEffect(() => {
    if (keyboard.isAlwaysThere()) pause.current?.focus();
  }, []);

  const time = (
    <AppText raw role="timer" style={styles.time}>
      {clipTime(recording.seconds)}
    </AppText>
  );
  return (
    <View>
      <View style={styles.pill}>
        {isRecording && time}
        {phase === 'paused' && (
          <Pressable
            aria-label={t('试听录音')}
            hitSlop={10}
            onPress={recording.togglePreview}
            role="button"
          >
            {recording.isPlaying ? (
              <IconPause24 size={16} color={C.inkAccent} />
            ) : (
              <IconPlayTri16 color={C.inkAccent} />
            )}
          </Pressable>
        )}
        <Wave levels={recording.levels} isMoving={isRecording} />
        {!isRecording && time}
      </View>
      <GlassSurface
        {...Glass.chatInputBar}
        style={[styles.bar, { minHeight: 72 + bottomSpace, paddingBottom: bottomSpace }]}
      >
        <ComposerToggle id="voice-delete" label={t('删除录音')} onPress={recording.discard}>
          <IconTrash24 color={C.danger} />
        </ComposerToggle>
        {!recording.isComplete && (
          <Pressable
            ref={pause}
            aria-busy={phase === 'preparing'}
            aria-label={t(isRecording ? '暂停录音' : '继续录音')}
            onPress={recording.togglePause}
            role="button"
            style={({ pressed }) => [styles.pause, pressed && styles.pressed]}
          >
            {phase === 'preparing' && <Spinner color={C.white} />}
            {isRecording && <IconPause24 color={C.white} />}
            {phase === 'paused' && <IconPlayFill24 color={C.white} />}
          </Pressable>
        )}
        <ComposerAction
          id="voice-send"
          label={t('发送语音')}
          gradient={RECORD_GRADIENT}
          onPress={blocked ? onBlocked : recording.send}
        >
          <IconSend24 size={22} color={C.white} />
        </ComposerAction>
      </GlassSurface>
    </View>
  );
}

interface WaveProps {
  levels: readonly number[];
  /** Whether to show only the last moments. Otherwise the wave shows the whole recording. */
  isMoving: boolean;
}

function Wave({ levels, isMoving }: WaveProps) {
  const [width, setWidth] = useState(0);
  const bars = (isMoving ? tailWindow : resample)(levels, barCount(width));
  return (
    <View onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)} style={styles.wave}>
      {bars.map((level, place) => (
        <View key={place} style={[styles.level, { height: Math.round(6 + level * 18) }]} />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  pill: {
    alignItems: 'center',
    backgroundColor: C.dividerAlt,
    borderRadius: PILL_H / 2,
    flexDirection: 'row',
    gap: S.sm,
    height: PILL_H,
    marginBottom: S.sm,
    marginHorizontal: S.lg,
    paddingHorizontal: S.lg,
  },
  time: {
    color: C.textSecondary,
    fontSize: 13,
    fontVariant: ['tabular-nums'],
    lineHeight: 18,
    width: 26,
  },
  wave: {
    alignItems: 'center',
    flex: 1,
    flexDirection: 'row',
    gap: WAVE_BAR.gap,
    height: WAVE_H,
    overflow: 'hidden',
  },
  level: {
    backgroundColor: C.inkAccent,
    borderRadius: WAVE_BAR.width / 2,
    width: WAVE_BAR.width,
  },
  bar: {
    alignItems: 'flex-start',
    flexDirection: 'row',
    justifyContent: 'space-between',
    paddingHorizontal: 40,
    paddingTop: S.md,
  },
  pause: {
    alignItems: 'center',
    backgroundColor: C.inkAccent,
    borderRadius: BUTTON / 2,
    height: BUTTON,
    justifyContent: 'center',
    width: BUTTON,
  },
  pressed: { opacity: 0.85 },
});
