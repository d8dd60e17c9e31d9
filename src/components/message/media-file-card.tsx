import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { FileNameText } from '@/components/file-preview/file-name-text';
import { useOpenFilePreview } from '@/components/file-preview/file-preview-provider';
import { IconFile16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { formatBytes } from '@/lib/format-bytes';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import { mediaItemKey, mediaItemSize } from '@/services/chat/codecs/media-items';
import { META_GAP, META_LH, META_MINE, META_SIZE } from '@/theme/bubble-metrics';
import { C, S } from '@/theme/tokens';
import { FailBang } from './fail-bang';

export interface MediaFileCardProps {
  frame: MediaFrame;
  /**
   * Address of the file on this device. Missing for received files and, after a restart, for sent
   * ones.
   */
  localUri?: string;
  /** The message's time. */
  meta: string;
  /** Progress of the upload, from 0 to 1. */
  progress?: number;
  mine: boolean;
  receipt?: ReactNode;
  failed?: boolean;
  onResend?: () => void;
  onLongPress?: () => void;
  presentation?: 'list' | 'bubble';
}

/** A file with its name, its size and the state of its transfer. */
export function MediaFileCard(props: MediaFileCardProps) {
  const { frame, localUri, meta, progress, mine, receipt, failed = false } = props;
  const t = useT();
  const openFile = useOpenFilePreview();
  const name = frame.name || t('文件');
  const size = mediaItemSize(frame);
  const isBubble = props.presentation === 'bubble';

  function press(): void {
    if (failed) props.onResend?.();
    if (failed || progress !== undefined) return;
    const source = frame.ref ?? frame;
    openFile({ sourceKey: mediaItemKey(frame), source, name, mime: frame.mime, size, localUri });
  }

  const color = mine || progress !== undefined ? META_MINE : C.textSecondary;
  return (
    <Pressable
      role="button"
      delayLongPress={280}
      onLongPress={props.onLongPress}
      onPress={press}
      style={[styles.row, isBubble ? styles.bubbleRow : styles.listRow]}
    >
      <View style={[styles.icon, mine && styles.iconMine, failed && styles.iconFailed]}>
        {failed ? <FailBang /> : <IconFile16 size={22} color={C.inkAccent} />}
      </View>
      <View style={[styles.texts, { gap: isBubble ? S.xxs : S.xs }]}>
        <FileNameText name={name} style={styles.name} />
        {failed ? (
          <AppText style={[styles.sub, styles.failed]}>发送失败·重试</AppText>
        ) : (
          <View style={styles.subRow}>
            <AppText raw numberOfLines={1} style={[styles.sub, { color }]}>
              {progress === undefined
                ? `${formatBytes(size)} · ${meta}`
                : `${t('上传中')} ${Math.round(progress * 100)}%`}
            </AppText>
            {progress === undefined && receipt}
          </View>
        )}
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: { alignItems: 'center', flexDirection: 'row', gap: 10 },
  bubbleRow: { flexShrink: 1, paddingHorizontal: 10, paddingVertical: S.sm },
  listRow: { maxWidth: '100%', minWidth: 186, padding: S.md },
  icon: {
    alignItems: 'center',
    backgroundColor: '#EEF0FF',
    borderCurve: 'continuous',
    borderRadius: 10,
    height: 40,
    justifyContent: 'center',
    width: 40,
  },
  iconMine: { backgroundColor: C.white },
  iconFailed: { backgroundColor: C.danger },
  texts: { flexShrink: 1, minWidth: 0 },
  name: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  subRow: { alignItems: 'center', flexDirection: 'row', gap: META_GAP },
  sub: { flexShrink: 1, fontSize: META_SIZE, lineHeight: META_LH },
  failed: { color: C.danger },
});
