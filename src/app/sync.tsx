import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { TabHeader } from '@/components/home/tab-header';
import { Screen } from '@/components/ui/screen';
import { Toast } from '@/components/ui/toast';
import { logFailure } from '@/lib/errors';
import { useFrontScreen } from '@/navigation/front-screen';
import { goHome } from '@/navigation/go-root';
import { maybePromptFirstLoginNotifPermission } from '@/services/push/first-login-permission';
import { messageRuntime } from '@/services/relay/message-runtime';
import { setSyncing, useSyncedOnce } from '@/state/chats';
import { C, R, S, Skeleton } from '@/theme/tokens';

const MIN_STAY_MS = 3000;
const MAX_STAY_MS = 8000;

/** Shown after signing in while messages are being fetched, for `MIN_STAY_MS` to `MAX_STAY_MS`. */
export default function SyncScreen() {
  const hasSynced = useSyncedOnce();
  const [isMinOver, setMinOver] = useState(false);
  const isGone = useRef(false);
  const { whenInFront } = useFrontScreen();

  const leave = useEffectEvent(() => {
    if (isGone.current) return;
    isGone.current = true;
    // If a call or notification has opened its own screen meanwhile, this page waits until the user
    // comes back.
    whenInFront(goHome);
  });

  useEffect(() => {
    messageRuntime.syncOffline().catch((error: unknown) => {
      logFailure('[sync] syncOffline 失败:')(error);
      setSyncing(false);
    });
    maybePromptFirstLoginNotifPermission()
      .then((answer) => {
        if (answer.prompted) console.log('[sync] 首次通知权限请求结果:', answer.result);
      })
      .catch(logFailure('[sync] 通知权限请求异常(忽略):'));

    const timers = [
      setTimeout(() => setMinOver(true), MIN_STAY_MS),
      setTimeout(() => leave(), MAX_STAY_MS),
    ];
    return () => timers.forEach(clearTimeout);
  }, []);

  useEffect(() => {
    if (hasSynced && isMinOver) leave();
  }, [hasSynced, isMinOver]);

  return (
    <Screen>
      <TabHeader title="聊天" />
      {Skeleton.opacities.map((opacity) => (
        <View key={opacity} style={[styles.row, { opacity }]}>
          <View style={styles.avatar} />
          <View style={styles.lines}>
            <View style={styles.line}>
              <View style={[styles.bar, { width: 110 }]} />
              <View style={[styles.bar, { width: 36 }]} />
            </View>
            <View style={[styles.bar, { width: '72%' }]} />
          </View>
        </View>
      ))}
      <Toast message="登录成功 · 正在同步会话" persist />
    </Screen>
  );
}

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    borderBottomColor: C.divider,
    borderBottomWidth: 1,
    flexDirection: 'row',
    gap: S.md,
    height: Skeleton.figmaRowHeight,
    marginHorizontal: 20,
  },
  avatar: { backgroundColor: C.borderStrong, borderRadius: 24, height: 48, width: 48 },
  lines: { flex: 1, gap: S.md },
  line: { flexDirection: 'row', justifyContent: 'space-between' },
  bar: { backgroundColor: C.borderStrong, borderRadius: R.xs, height: 12 },
});
