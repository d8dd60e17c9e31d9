import { useRef, useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { messageOf } from '@/lib/errors';
import { hideUrls } from '@/lib/hide-urls';
import { SvgPicture } from '@/platform/views/svg-picture';
import { C, R, S, T } from '@/theme/tokens';
import type { FilePreviewFailureReason } from './file-kinds';
import { PREVIEW_FAILURE_FILE, UNSUPPORTED_ENCRYPTION_FILE } from './sheet/preview-status-art';
import {
  BUTTON_GAP,
  BUTTON_HEIGHT,
  previewStatusSpacing,
  USUAL_INFO_HEIGHT,
} from './sheet/preview-status-layout';

const TEXTS = {
  storage: { title: '空间不足', description: '存储空间不足，请清理后重试' },
  download: { title: '加载失败 · 重试', description: undefined },
  preview: { title: '预览失败', description: '暂时无法预览此文件，请重试' },
};

interface FailureProps {
  reason: FilePreviewFailureReason;
  onRetry: () => Promise<void>;
}

/** Replaces the preview of a file that couldn't be downloaded or shown. */
export function FilePreviewFailure({ reason, onRetry }: FailureProps) {
  const [isRetrying, setRetrying] = useState(false);
  const isRunning = useRef(false);

  async function retry(): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    setRetrying(true);
    await onRetry().catch((error) =>
      console.warn('file-preview retry failed', {
        code: 'FILE_PREVIEW_RETRY',
        message: hideUrls(messageOf(error)),
      }),
    );
    isRunning.current = false;
    setRetrying(false);
  }

  return (
    <PreviewStatus
      {...TEXTS[reason]}
      testID="file-preview-failure"
      picture={PREVIEW_FAILURE_FILE}
      label="重试"
      onPress={() => void retry()}
      loading={isRetrying}
    />
  );
}

/**
 * Replaces the preview of a file whose encryption no viewer supports, so that no password would
 * help.
 */
export const FilePreviewUnsupportedEncryption = ({ onClose }: { onClose: () => void }) => (
  <PreviewStatus
    testID="file-preview-unsupported-encryption"
    picture={UNSUPPORTED_ENCRYPTION_FILE}
    title="暂不支持此加密方式"
    description="可保存或分享原文件"
    label="关闭"
    onPress={onClose}
  />
);

interface StatusProps {
  testID: string;
  /** The picture above the title, as an SVG document. */
  picture: string;
  title: string;
  description?: string;
  label: string;
  onPress: () => void;
  loading?: boolean;
}

function PreviewStatus({ testID, picture, title, description, ...button }: StatusProps) {
  const [height, setHeight] = useState(0);
  const [infoHeight, setInfoHeight] = useState(USUAL_INFO_HEIGHT);
  const { above, below } = previewStatusSpacing(height, infoHeight);
  return (
    <View
      testID={testID}
      onLayout={({ nativeEvent }) => setHeight(nativeEvent.layout.height)}
      style={styles.page}
    >
      <ScrollView
        style={styles.scroll}
        contentContainerStyle={[styles.side, { paddingTop: above }]}
      >
        <View
          onLayout={({ nativeEvent }) => setInfoHeight(nativeEvent.layout.height)}
          style={styles.info}
        >
          <View aria-hidden style={styles.frame}>
            <SvgPicture xml={picture} size={PICTURE_HEIGHT} />
          </View>
          <AppText role="heading" style={styles.title}>
            {title}
          </AppText>
          {description && <AppText style={styles.description}>{description}</AppText>}
        </View>
      </ScrollView>
      <View style={[styles.side, { paddingBottom: below, paddingTop: BUTTON_GAP }]}>
        <PrimaryButton {...button} height={BUTTON_HEIGHT} radius={R.md} style={styles.button} />
      </View>
    </View>
  );
}

const PICTURE_HEIGHT = 119.29;
const WIDEST = 338;

const styles = StyleSheet.create({
  page: { flex: 1 },
  scroll: { flex: 1 },
  side: { alignItems: 'center', paddingHorizontal: S.xxl },
  info: { alignItems: 'center', gap: S.sm, maxWidth: WIDEST, width: '100%' },
  // The frame is smaller than the illustration in it, which reaches a little beyond it on all
  // sides.
  frame: { alignItems: 'center', height: 117.6, justifyContent: 'center', width: 89.6 },
  title: { ...T.itemTitle, color: C.ink, textAlign: 'center' },
  description: { ...T.caption, color: C.textTertiary, textAlign: 'center' },
  button: { maxWidth: WIDEST, width: '100%' },
});
