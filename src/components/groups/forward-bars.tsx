import { LinearGradient } from 'expo-linear-gradient';
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { SEND_GRADIENT } from '@/components/chat/composer-button';
import { IconEmoji24, IconSend24 } from '@/components/icons';
import { AppText, AppTextInput } from '@/components/ui/app-text';
import { GlassSurface } from '@/components/ui/glass-surface';
import { useT } from '@/i18n/i18n';
import { C, Glass, R, S } from '@/theme/tokens';

const DIMENSIONS = { chats: '对话', contacts: '联系人' } as const;

export type Dimension = keyof typeof DIMENSIONS;

interface TabsProps {
  value: Dimension;
  onChange: (value: Dimension) => void;
  bottomInset: number;
}

/** Switches the forward screen between chats and contacts. */
export const DimensionTabs = ({ value, onChange, bottomInset }: TabsProps) => (
  <Bar bottom={20 + bottomInset}>
    <View role="tablist" style={styles.tabs}>
      {(Object.keys(DIMENSIONS) as Dimension[]).map((dimension) => {
        const isShown = dimension === value;
        return (
          <Pressable
            key={dimension}
            aria-selected={isShown}
            onPress={() => onChange(dimension)}
            role="tab"
            style={[styles.tab, isShown && styles.shownTab]}
          >
            <AppText style={[styles.tabLabel, isShown && styles.shownLabel]}>
              {DIMENSIONS[dimension]}
            </AppText>
          </Pressable>
        );
      })}
    </View>
  </Bar>
);

interface NoteProps {
  value: string;
  onChangeText: (text: string) => void;
  onSend: () => void;
  disabled: boolean;
  bottomInset: number;
}

/** A field for a short note to the recipients, and the button that sends everything. */
export function ForwardNoteBar({ value, onChangeText, onSend, disabled, bottomInset }: NoteProps) {
  const t = useT();
  return (
    <Bar bottom={21 + bottomInset}>
      <View style={styles.note}>
        <AppTextInput
          aria-label="添加说明"
          onChangeText={onChangeText}
          placeholder="添加说明"
          style={styles.noteText}
          value={value}
        />
        <View aria-hidden>
          <IconEmoji24 color={C.textSlate} />
        </View>
      </View>
      <Pressable
        aria-label={t('发送')}
        disabled={disabled}
        onPress={onSend}
        role="button"
        style={({ pressed }) => ({ opacity: disabled ? 0.4 : pressed ? 0.85 : 1 })}
      >
        <LinearGradient {...SEND_GRADIENT} style={styles.send}>
          <IconSend24 size={22} color={C.white} />
        </LinearGradient>
      </Pressable>
    </Bar>
  );
}

const Bar = ({ bottom, children }: { bottom: number; children: ReactNode }) => (
  <GlassSurface {...Glass.chatHeader} style={[styles.bar, { paddingBottom: bottom }]}>
    {children}
  </GlassSurface>
);

const styles = StyleSheet.create({
  bar: {
    alignItems: 'center',
    borderTopColor: C.divider,
    borderTopWidth: StyleSheet.hairlineWidth,
    flexDirection: 'row',
    gap: S.sm,
    paddingHorizontal: S.lg,
    paddingTop: S.md,
  },
  tabs: {
    backgroundColor: C.dividerAlt,
    borderRadius: R.pill,
    flex: 1,
    flexDirection: 'row',
    padding: 3,
  },
  tab: { alignItems: 'center', borderRadius: R.pill, flex: 1, paddingVertical: S.sm },
  shownTab: { backgroundColor: C.white, boxShadow: '0px 1px 3px rgba(0, 0, 0, 0.08)' },
  tabLabel: { color: C.textSecondary, fontSize: 14, lineHeight: 18 },
  shownLabel: { color: C.ink, fontWeight: '600' },
  note: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: 23,
    flex: 1,
    flexDirection: 'row',
    gap: S.sm,
    height: 46,
    paddingHorizontal: S.md,
  },
  noteText: { color: C.ink, flex: 1, fontSize: 15, height: 46, minWidth: 0 },
  send: { alignItems: 'center', borderRadius: 24, height: 48, justifyContent: 'center', width: 48 },
});
