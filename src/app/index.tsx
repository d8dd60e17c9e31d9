import { Stack } from 'expo-router';
import { useEffect, useState } from 'react';
import { FlatList, Pressable, StyleSheet, View } from 'react-native';
import { SafeAreaView } from 'react-native-safe-area-context';
import { IconSend24 } from '@/components/icons';
import { AppText, AppTextInput } from '@/components/ui/app-text';
import { logFailure } from '@/lib/errors';
import type { OpenLineMessage } from '@/services/relay/open-line';
import { runOpenLine, sayOnOpenLine, useOpenLine } from '@/state/open-line';
import { C, R, S, T } from '@/theme/tokens';

const STATES = {
  connecting: { label: '正在连接中继', color: C.privacyBadge },
  connected: { label: '中继已连接', color: C.success },
  lost: { label: '中继已断开，正在重试', color: C.danger },
};

/** Shows the relay at work: whoever has this page open hears what anybody writes here. */
export default function OpenLineScreen() {
  const { state, self, messages } = useOpenLine();

  useEffect(() => {
    const open = new AbortController();
    runOpenLine(open.signal).catch(logFailure('[open-line] 中继节点无法启动：'));
    return () => open.abort();
  }, []);

  return (
    <SafeAreaView style={styles.page}>
      <Stack.Screen options={{ title: 'Messenger' }} />
      <View style={styles.header}>
        <AppText role="heading" style={styles.title}>
          公共频道
        </AppText>
        <View role="status" style={styles.state}>
          <View style={[styles.dot, { backgroundColor: STATES[state].color }]} />
          <AppText style={styles.stateText}>{STATES[state].label}</AppText>
        </View>
      </View>
      <FlatList
        inverted={messages.length > 0}
        data={messages.toReversed()}
        keyExtractor={({ id }) => id}
        renderItem={({ item }) => <Bubble message={item} mine={item.from === self} />}
        ListEmptyComponent={<AppText style={styles.hint}>打开本页的人都能看到这里的内容</AppText>}
        contentContainerStyle={styles.list}
      />
      <Composer ready={state === 'connected'} />
    </SafeAreaView>
  );
}

function Bubble({ message, mine }: { message: OpenLineMessage; mine: boolean }) {
  return (
    <View style={[styles.bubble, mine ? styles.mine : styles.theirs]}>
      {!mine && (
        <AppText raw style={styles.from}>
          {message.from}
        </AppText>
      )}
      <AppText raw style={[styles.text, mine && styles.mineText]}>
        {message.text}
      </AppText>
    </View>
  );
}

function Composer({ ready }: { ready: boolean }) {
  const [text, setText] = useState('');
  const [sending, setSending] = useState(false);
  const [failed, setFailed] = useState(false);
  const canSend = ready && !sending && text.trim() !== '';

  async function send() {
    if (!canSend) return;
    setSending(true);
    const error = await sayOnOpenLine(text.trim()).then(
      () => null,
      (reason) => reason,
    );
    setSending(false);
    setFailed(error !== null);
    if (error) console.warn('[open-line] 发送失败', error);
    else setText('');
  }

  return (
    <View style={styles.composer}>
      {failed && (
        <AppText role="alert" style={styles.error}>
          没有发送成功，请重试
        </AppText>
      )}
      <View style={styles.row}>
        <AppTextInput
          aria-label="消息"
          placeholder="输入消息"
          value={text}
          onChangeText={setText}
          onSubmitEditing={send}
          submitBehavior="submit"
          style={styles.input}
        />
        <Pressable
          role="button"
          aria-label="发送"
          disabled={!canSend}
          onPress={send}
          style={[styles.send, !canSend && styles.sendOff]}
        >
          <IconSend24 color={C.white} />
        </Pressable>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  header: { gap: S.xs, paddingHorizontal: S.lg, paddingVertical: S.md },
  title: { ...T.titleMd, color: C.inkTitle },
  state: { alignItems: 'center', flexDirection: 'row', gap: S.sm },
  dot: { borderRadius: R.pill, height: 8, width: 8 },
  stateText: { ...T.caption, color: C.textSecondary },
  list: { flexGrow: 1, gap: S.sm, padding: S.lg },
  hint: { ...T.hint, color: C.textTertiary, marginTop: S.xxl, textAlign: 'center' },
  bubble: { borderRadius: R.lg, maxWidth: '80%', paddingHorizontal: S.md, paddingVertical: S.sm },
  mine: { alignSelf: 'flex-end', backgroundColor: C.inkAccent },
  theirs: { alignSelf: 'flex-start', backgroundColor: C.white },
  from: { ...T.label, color: C.textTertiary },
  text: { ...T.body, color: C.ink },
  mineText: { color: C.white },
  composer: { backgroundColor: C.white, gap: S.sm, paddingHorizontal: S.lg, paddingVertical: S.md },
  error: { ...T.caption, color: C.danger },
  row: { alignItems: 'center', flexDirection: 'row', gap: S.md },
  input: {
    ...T.body,
    backgroundColor: C.bgPage,
    borderRadius: R.xl,
    color: C.ink,
    flex: 1,
    height: 44,
    paddingHorizontal: S.lg,
  },
  send: {
    alignItems: 'center',
    backgroundColor: C.inkAccent,
    borderRadius: R.pill,
    height: 44,
    justifyContent: 'center',
    width: 44,
  },
  sendOff: { backgroundColor: C.switchOff },
});
