import type { ComponentType, RefObject } from 'react';
import { StyleSheet, type TextInput, View } from 'react-native';
import { ComposerAction, SEND_GRADIENT } from '@/components/chat/composer-button';
import {
  IconEmoji24,
  IconKeyboard24,
  IconSend24,
  IconTabAlbum32,
  IconTabContact32,
  IconTabFile32,
} from '@/components/icons';
import type { TabIconProps } from '@/components/icons/glyph';
import { AppText, AppTextInput } from '@/components/ui/app-text';
import { GlassSurface } from '@/components/ui/glass-surface';
import { useT } from '@/i18n/i18n';
import { keyboard } from '@/platform/input/keyboard';
import { Pressable } from '@/platform/views/pressable';
import { CAPTION_MAX_LEN } from '@/services/chat/codecs/media-limits';
import { C, Glass, S } from '@/theme/tokens';

export const TABS_H = 79;
export const CAPTION_H = 88;

export type AttachTab = 'photo' | 'file' | 'contact';

const TABS: readonly { tab: AttachTab; label: string; Icon: ComponentType<TabIconProps> }[] = [
  { tab: 'photo', label: '相册', Icon: IconTabAlbum32 },
  { tab: 'file', label: '文件', Icon: IconTabFile32 },
  { tab: 'contact', label: '联系人', Icon: IconTabContact32 },
];

interface TabsProps {
  active: AttachTab;
  bottomInset: number;
  onChange: (tab: AttachTab) => void;
}

/** The tabs for the kinds of things that can be attached. */
export const AttachTabs = ({ active, bottomInset, onChange }: TabsProps) => (
  <GlassSurface
    {...Glass.tabBar}
    role="tablist"
    style={[styles.tabs, { height: TABS_H + bottomInset, paddingBottom: bottomInset }]}
  >
    {TABS.map(({ tab, label, Icon }) => {
      const isActive = tab === active;
      const color = isActive ? C.inkAccent : C.textTertiary;
      return (
        <Pressable
          key={tab}
          aria-selected={isActive}
          onPress={() => onChange(tab)}
          role="tab"
          style={styles.tab}
        >
          <Icon filled={isActive} color={color} />
          <AppText numberOfLines={1} style={[styles.label, { color }]}>
            {label}
          </AppText>
        </Pressable>
      );
    })}
  </GlassSurface>
);

interface CaptionProps {
  inputRef: RefObject<TextInput | null>;
  caption: string;
  bottomInset: number;
  emojiOpen: boolean;
  onChange: (caption: string) => void;
  onEmojiOpenChange: (open: boolean) => void;
  onFocus: () => void;
  onSend: () => void;
}

/** The field for a caption, which replaces the tabs as soon as a picture or video is picked. */
export function CaptionBar({ inputRef, caption, bottomInset, emojiOpen, ...props }: CaptionProps) {
  const t = useT();

  function toggleEmoji(): void {
    props.onEmojiOpenChange(!emojiOpen);
    if (emojiOpen) inputRef.current?.focus();
    else keyboard.dismiss();
  }

  return (
    <GlassSurface
      {...Glass.chatInputBar}
      style={[styles.bar, { height: CAPTION_H + bottomInset, paddingBottom: bottomInset }]}
    >
      <View style={styles.pill}>
        <AppTextInput
          ref={inputRef}
          aria-label="添加说明"
          maxLength={CAPTION_MAX_LEN}
          onChangeText={props.onChange}
          onFocus={props.onFocus}
          placeholder="添加说明"
          style={styles.input}
          value={caption}
        />
        <Pressable
          aria-label={t(emojiOpen ? '键盘' : '表情')}
          hitSlop={8}
          onPress={toggleEmoji}
          role="button"
        >
          {emojiOpen ? <IconKeyboard24 color={C.textSlate} /> : <IconEmoji24 color={C.textSlate} />}
        </Pressable>
      </View>
      <ComposerAction
        id="album-send"
        label={t('发送')}
        gradient={SEND_GRADIENT}
        onPress={props.onSend}
      >
        <IconSend24 size={22} color={C.white} />
      </ComposerAction>
    </GlassSurface>
  );
}

const styles = StyleSheet.create({
  tabs: { flexDirection: 'row' },
  tab: { alignItems: 'center', flex: 1, gap: S.xxs, justifyContent: 'center' },
  label: { fontSize: 12, lineHeight: 14.4 },
  bar: { alignItems: 'center', flexDirection: 'row', gap: S.sm, paddingHorizontal: S.md },
  pill: {
    alignItems: 'center',
    backgroundColor: C.dividerAlt,
    borderRadius: 23,
    flex: 1,
    flexDirection: 'row',
    gap: S.sm,
    height: 46,
    minWidth: 0,
    paddingHorizontal: S.md,
  },
  input: { color: C.ink, flex: 1, fontSize: 15, height: 46, minWidth: 0 },
});
