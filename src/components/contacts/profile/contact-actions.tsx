import { router } from 'expo-router';
import { type ComponentType, type Ref, useRef } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import {
  IconActAvCall22,
  IconActBell22,
  IconActBellSlash22,
  IconActMessage22,
  IconActMore22,
  IconActSearch22,
} from '@/components/icons';
import type { IconProps } from '@/components/icons/glyph';
import { AppText } from '@/components/ui/app-text';
import { useEveryMinute } from '@/hooks/use-every-minute';
import { conversationSessionId, setConversationMuted } from '@/state/chats';
import { isPrefMuted, useConvPref } from '@/state/conv-prefs';
import { C, R, S, T } from '@/theme/tokens';

interface Props {
  conversationId: string;
  /** With the tile that was pressed. */
  onCall: (tile: View | null) => void;
  onSearch: () => void;
  /** With the whole bar. */
  onMore: (bar: View | null) => void;
}

/** What can be done with a person, in a row. */
export function ContactActions({ conversationId: id, onCall, onSearch, onMore }: Props) {
  const bar = useRef<View>(null);
  const callTile = useRef<View>(null);
  const isMuted = useIsMuted(id);
  return (
    <View ref={bar} style={styles.bar}>
      <ActionBtn
        Icon={IconActMessage22}
        label="发消息"
        onPress={() => router.push({ pathname: '/chat/[id]', params: { id } })}
      />
      <ActionBtn
        ref={callTile}
        Icon={IconActAvCall22}
        label="音视频"
        onPress={() => onCall(callTile.current)}
      />
      <ActionBtn
        Icon={isMuted ? IconActBellSlash22 : IconActBell22}
        label={isMuted ? '取消静音' : '静音'}
        onPress={() => setConversationMuted(id, !isMuted)}
      />
      <ActionBtn Icon={IconActSearch22} label="搜索" onPress={onSearch} />
      <ActionBtn Icon={IconActMore22} label="更多" onPress={() => onMore(bar.current)} />
    </View>
  );
}

function useIsMuted(conversationId: string): boolean {
  // A mute may end by itself, which the compiler doesn't see.
  'use no memo';
  useEveryMinute();
  return isPrefMuted(useConvPref(conversationSessionId(conversationId) ?? ''));
}

interface ActionProps {
  Icon: ComponentType<IconProps>;
  label: string;
  onPress: () => void;
  ref?: Ref<View>;
}

function ActionBtn({ Icon, label, onPress, ref }: ActionProps) {
  return (
    <Pressable
      ref={ref}
      role="button"
      onPress={onPress}
      style={({ pressed }) => [styles.tile, pressed && styles.pressed]}
    >
      <Icon size={22} color={C.inkAccent} />
      <AppText numberOfLines={1} style={styles.label}>
        {label}
      </AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  bar: { flexDirection: 'row', gap: S.sm },
  tile: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.md,
    flex: 1,
    gap: S.xs,
    height: 64,
    justifyContent: 'center',
    minWidth: 0,
    paddingHorizontal: S.xxs,
  },
  pressed: { backgroundColor: C.surfaceLilacSoft },
  label: { ...T.tiny, color: C.ink },
});
