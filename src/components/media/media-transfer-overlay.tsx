import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconCloseThin20, IconSave24 } from '@/components/icons';
import { FailBang } from '@/components/message/fail-bang';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  /** Progress of the transfer, from 0 to 1. */
  progress?: number;
  /** "forever" if another attempt won't help. */
  failed?: boolean | 'forever';
  onRetry?: () => void;
  /**
   * Whether the picture below can still be opened after a failure. If not, a press anywhere on it
   * tries the transfer again.
   */
  allowPreview?: boolean;
  /**
   * The size of the file. If it is given, the overlay shows a download icon. Presses go through the
   * icon to the picture below, which has to start the download.
   */
  downloadSize?: string;
  onCancel?: () => void;
  /** Opens the message's menu, as on the picture below. */
  onLongPress?: () => void;
}

/** Covers a picture while its file is transferred and shows the progress or the failure. */
export function MediaTransferOverlay({
  progress,
  failed = false,
  onRetry,
  allowPreview = false,
  downloadSize,
  onCancel,
  onLongPress,
}: Props) {
  const t = useT();
  if (failed === 'forever') {
    return (
      <Layer shade={0.28}>
        <AppText style={styles.undrawable}>无法显示此内容</AppText>
      </Layer>
    );
  }
  if (failed) {
    const mark = (
      <>
        <View style={[styles.disc, styles.failedDisc]}>
          <FailBang />
        </View>
        <AppText style={styles.retry}>重试</AppText>
      </>
    );
    const button = {
      role: 'button',
      'aria-label': t('重试'),
      delayLongPress: 280,
      onLongPress,
      onPress: onRetry,
    } as const;
    return allowPreview ? (
      <Layer shade={0.28}>
        <Pressable {...button} style={styles.column}>
          {mark}
        </Pressable>
      </Layer>
    ) : (
      <Pressable {...button} style={[styles.layer, shadeOf(0.28)]}>
        {mark}
      </Pressable>
    );
  }

  if (progress !== undefined) {
    return (
      <Layer shade={0.4}>
        <Pressable
          role="button"
          aria-label={t('取消')}
          disabled={!onCancel}
          onPress={onCancel}
          style={[styles.disc, styles.cancelDisc, !onCancel && styles.untouchable]}
        >
          <IconCloseThin20 size={18} color={C.white} />
        </Pressable>
        <AppText raw style={styles.percent}>
          {`${Math.round(progress * 100)}%`}
        </AppText>
      </Layer>
    );
  }

  if (!downloadSize) return null;
  return (
    <Layer shade={0.2}>
      <View style={[styles.disc, styles.downloadDisc]}>
        <IconSave24 size={20} color={C.white} />
      </View>
      <AppText raw style={styles.size}>
        {downloadSize}
      </AppText>
    </Layer>
  );
}

/** A layer that lets touches through to the picture, except on buttons. */
const Layer = ({ shade, children }: { shade: number; children: ReactNode }) => (
  <View style={[styles.layer, styles.passing, shadeOf(shade)]}>{children}</View>
);

const shadeOf = (alpha: number) => ({ backgroundColor: `rgba(0,0,0,${alpha})` });

const styles = StyleSheet.create({
  // If the picture isn't high enough for the round button and the text below it, `flexWrap` moves
  // the text beside the button.
  layer: {
    ...StyleSheet.absoluteFill,
    alignContent: 'center',
    alignItems: 'center',
    flexWrap: 'wrap',
    gap: 6,
    justifyContent: 'center',
  },
  passing: { pointerEvents: 'box-none' },
  untouchable: { pointerEvents: 'none' },
  column: { alignItems: 'center', gap: 6 },
  disc: { alignItems: 'center', borderRadius: R.pill, justifyContent: 'center' },
  failedDisc: { backgroundColor: C.danger, height: 40, width: 40 },
  retry: { color: C.white, fontSize: 11, lineHeight: 13.2 },
  undrawable: {
    ...T.caption,
    color: C.white,
    paddingHorizontal: S.md,
    pointerEvents: 'none',
    textAlign: 'center',
  },
  cancelDisc: {
    backgroundColor: 'rgba(0,0,0,0.3)',
    borderColor: 'rgba(255,255,255,0.9)',
    borderWidth: 2,
    height: 44,
    width: 44,
  },
  percent: { color: C.white, fontSize: 13, lineHeight: 15.6, pointerEvents: 'none' },
  downloadDisc: {
    backgroundColor: 'rgba(0,0,0,0.42)',
    height: 46,
    pointerEvents: 'none',
    width: 46,
  },
  size: {
    backgroundColor: 'rgba(0,0,0,0.42)',
    borderRadius: R.pill,
    color: C.white,
    fontSize: 10,
    lineHeight: 12,
    paddingHorizontal: 6,
    paddingVertical: 2,
    pointerEvents: 'none',
  },
});
