import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { IconBulb24, IconHintSpinner15, IconKeyHint15 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { Pressable } from '@/platform/views/pressable';
import { C, S, T } from '@/theme/tokens';

const ICON_SIZE = 15;

type Hint = { state: 'idle' | 'loading' | 'none' | 'error' } | { state: 'shown'; text: string };

interface Props {
  onFetch: () => Promise<string | null | undefined>;
}

/** Shows the hint for a two-step password. The hint is fetched only when the user asks for it. */
export function PasswordHintRow({ onFetch }: Props) {
  const t = useT();
  const [hint, setHint] = useState<Hint>({ state: 'idle' });

  async function fetchHint() {
    setHint({ state: 'loading' });
    try {
      const text = (await onFetch())?.trim();
      setHint(text ? { state: 'shown', text } : { state: 'none' });
    } catch (error) {
      logFailure('[hint] 获取密码提示失败:')(error);
      setHint({ state: 'error' });
    }
  }

  switch (hint.state) {
    case 'idle':
    case 'error':
      return (
        <Pressable role="button" hitSlop={S.sm} onPress={fetchHint} style={styles.row}>
          <IconKeyHint15 />
          {hint.state === 'idle' ? (
            <AppText style={styles.link}>获取密码提示</AppText>
          ) : (
            <AppText style={styles.text}>加载失败 · 点按重试</AppText>
          )}
        </Pressable>
      );
    case 'loading':
      return (
        <View style={styles.row}>
          <IconHintSpinner15 />
          <AppText style={styles.text}>获取中…</AppText>
        </View>
      );
    case 'shown':
      return (
        <View style={styles.row}>
          <IconBulb24 size={ICON_SIZE} color={C.link} />
          <AppText raw style={[styles.text, styles.hint]}>
            {t('密码提示：{hint}', { hint: hint.text })}
          </AppText>
        </View>
      );
    case 'none':
      return (
        <View style={styles.row}>
          <AppText style={styles.text}>暂无密码提示</AppText>
        </View>
      );
  }
}

export default PasswordHintRow;

const styles = StyleSheet.create({
  row: { alignItems: 'center', alignSelf: 'flex-start', flexDirection: 'row', gap: S.sm },
  link: { ...T.captionMedium, color: C.inkAccent },
  text: { ...T.caption, color: C.textSecondary },
  hint: { flexShrink: 1 },
});
