import { Pressable, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { logFailure } from '@/lib/errors';
import { webAddress } from '@/lib/linkify';
import { openUrl } from '@/platform/linking';
import { ImageView } from '@/platform/views/image-view';
import { displayHost, type LinkPreview } from '@/services/chat/link-preview';
import { C, R, S } from '@/theme/tokens';
import { useSmallPicture } from './use-decrypted-media';

interface Props {
  preview: LinkPreview;
  /** Without this function a press opens the linked page. */
  onPress?: () => void;
}

/**
 * Shows title and picture of a linked page. They come from the sender and may be false, so the last
 * line shows the real host. It is never shortened: of "bank.com.evil.org", only the misleading half
 * might remain.
 */
export function LinkPreviewCard({ preview, onPress }: Props) {
  const { url, title, desc, image } = preview;
  return (
    <Pressable
      role="link"
      onPress={onPress ?? (() => void openPage(url).catch(logFailure('[link] 打开失败:')))}
      style={({ pressed }) => [styles.card, pressed && styles.pressed]}
    >
      <View style={styles.thumb}>{image && <Thumb image={image} />}</View>
      <View style={styles.texts}>
        <AppText raw numberOfLines={1} style={styles.title}>
          {title || url}
        </AppText>
        {desc ? (
          <AppText raw numberOfLines={2} style={styles.desc}>
            {desc}
          </AppText>
        ) : null}
        <AppText raw style={styles.site}>
          {displayHost(url)}
        </AppText>
      </View>
    </Pressable>
  );
}

function Thumb({ image }: { image: NonNullable<LinkPreview['image']> }) {
  const { uri, onError } = useSmallPicture(image);
  return uri && <ImageView uri={uri} onError={onError} style={StyleSheet.absoluteFill} />;
}

/**
 * Opens only web pages. The address comes from the sender, and other kinds of addresses could
 * trigger actions on this device.
 */
async function openPage(url: string): Promise<void> {
  const address = webAddress(url);
  if (!address) throw new Error('no web address');
  await openUrl(address);
}

const styles = StyleSheet.create({
  card: {
    backgroundColor: C.white,
    borderRadius: R.lg,
    flexDirection: 'row',
    gap: S.md,
    padding: S.md,
  },
  pressed: { opacity: 0.85 },
  thumb: {
    backgroundColor: C.mediaPlaceholder,
    borderRadius: 12,
    height: 48,
    overflow: 'hidden',
    width: 48,
  },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  title: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  desc: { color: C.textSecondary, fontSize: 13, lineHeight: 15.6 },
  site: { color: C.inkAccent, fontSize: 12, lineHeight: 14.4 },
});
