import { Redirect, Tabs } from 'expo-router';
import { useEffect } from 'react';
import { StyleSheet } from 'react-native';
import { enableScreens } from 'react-native-screens';
import { ConversationOverlays } from '@/components/chat-list/conversation-overlays';
import { AppTabBar } from '@/components/home/app-tab-bar';
import { HOME_TABS } from '@/components/home/home-tabs';
import { BlurTarget, BlurTargetProvider } from '@/components/ui/glass-surface';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { messageRuntime } from '@/services/relay/message-runtime';
import { setSyncing, useAuth, useTotalUnread } from '@/state/chats';

// Hides inactive tabs in browsers, too. Otherwise the Tab key would still reach their buttons.
enableScreens();

/** The home of a signed-in user, with tabs for chats, contacts and the user's own page. */
export default function TabsLayout() {
  const t = useT();
  const { loggedIn } = useAuth();
  const unread = useTotalUnread();

  useEffect(() => {
    if (loggedIn) void syncMissedMessages();
  }, [loggedIn]);

  if (!loggedIn) return <Redirect href="/welcome" />;
  return (
    <BlurTargetProvider style={styles.page}>
      <BlurTarget style={styles.page}>
        <Tabs screenOptions={SCREEN_OPTIONS} tabBar={() => null}>
          {HOME_TABS.map(({ screen, title }) => (
            <Tabs.Screen key={screen} name={screen} options={{ title: t(title) }} />
          ))}
        </Tabs>
      </BlurTarget>
      <AppTabBar unread={unread} />
      <ConversationOverlays />
    </BlurTargetProvider>
  );
}

async function syncMissedMessages(): Promise<void> {
  try {
    await messageRuntime.syncOffline();
  } catch (error) {
    logFailure('[relay-service] syncOffline(tabs) 失败:')(error);
    setSyncing(false);
  }
}

const SCREEN_OPTIONS = { headerShown: false, sceneStyle: { backgroundColor: 'transparent' } };

const styles = StyleSheet.create({ page: { flex: 1 } });
