import { useEffect, useRef } from 'react';
import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { NavBar } from '@/components/ui/nav-bar';
import { useT } from '@/i18n/i18n';
import { keyboard } from '@/platform/input/keyboard';
import { Pressable } from '@/platform/views/pressable';
import { C } from '@/theme/tokens';

interface Props {
  /** The number of selected messages. */
  count: number;
  onCancel: () => void;
  height?: number;
  emptyTitle?: string;
  topInset?: number;
}

/** Replaces the header while the user selects messages. */
export function SelectTopBar({
  count,
  onCancel,
  height = 56,
  emptyTitle = '选择消息',
  topInset = 0,
}: Props) {
  const t = useT();
  const button = useRef<View>(null);

  // Moves the focus to the cancel button, because the message that had it was replaced by a
  // checkbox.
  useEffect(() => {
    if (keyboard.isAlwaysThere()) button.current?.focus();
  }, []);

  const cancel = (
    <Pressable ref={button} hitSlop={8} onPress={onCancel} role="button">
      <AppText style={styles.cancel}>取消</AppText>
    </Pressable>
  );
  return (
    <View style={{ paddingTop: topInset }}>
      <NavBar
        height={height}
        left={cancel}
        title={count ? t('已选 {count}', { count }) : emptyTitle}
      />
    </View>
  );
}

const styles = StyleSheet.create({ cancel: { color: C.textSlate, fontSize: 15, lineHeight: 18 } });
