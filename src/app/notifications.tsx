import { useEffect, useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import {
  PREVIEW_LEVEL_LABEL,
  PreviewLevelSheet,
} from '@/components/account/settings/preview-level-sheet';
import { useNotificationPermission } from '@/components/account/settings/use-notification-permission';
import { AppSwitch } from '@/components/ui/app-switch';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { SettingsCard, SettingsGroup, SettingsRow } from '@/components/ui/settings-card';
import { useT } from '@/i18n/i18n';
import { HAS_APP_SETTINGS } from '@/platform/app-settings';
import type { NotifyCategory } from '@/services/push/notify-rules';
import { useAuth } from '@/state/chats';
import { hydrateNotifyPrefs, updateNotifyPrefs, useNotifyPrefs } from '@/state/notify-prefs';
import { C, R, S, T } from '@/theme/tokens';

const CATEGORIES: readonly [NotifyCategory, string][] = [
  ['dm', '私聊消息'],
  ['group', '群消息'],
  ['call', '通话'],
  ['system', '系统通知'],
];

/** The notification settings of the signed-in identity. */
export default function NotificationsScreen() {
  const { did } = useAuth();
  const { receive, categories, soundOn, vibrateOn, preview } = useNotifyPrefs();
  const { permission, change } = useNotificationPermission();
  const [isPicking, setPicking] = useState(false);
  useEffect(() => {
    if (did) void hydrateNotifyPrefs(did);
  }, [did]);

  return (
    <>
      <Screen title="通知与声音" edges={['top', 'bottom']}>
        <ScrollView contentContainerStyle={styles.page}>
          {permission && permission !== 'granted' && (
            <AppText role="alert" style={styles.warning}>
              系统通知权限未开启，应用内设置不会生效
            </AppText>
          )}
          <SettingsCard>
            <SwitchRow
              label="接收通知"
              value={receive}
              last
              onChange={(isOn) => updateNotifyPrefs({ receive: isOn })}
            />
          </SettingsCard>

          <Section title="消息通知">
            {CATEGORIES.map(([category, label], place) => (
              <SwitchRow
                key={category}
                label={label}
                value={categories[category]}
                off={!receive}
                last={place === CATEGORIES.length - 1}
                onChange={(isOn) => updateNotifyPrefs({ categories: { [category]: isOn } })}
              />
            ))}
          </Section>

          <Section title="应用内通知">
            <SwitchRow
              label="提示音"
              value={soundOn}
              off={!receive}
              onChange={(isOn) => updateNotifyPrefs({ soundOn: isOn })}
            />
            <SwitchRow
              label="振动"
              value={vibrateOn}
              off={!receive}
              last
              onChange={(isOn) => updateNotifyPrefs({ vibrateOn: isOn })}
            />
          </Section>

          <Section title="通知预览">
            <View style={!receive && styles.off}>
              <SettingsRow
                label="通知预览"
                value={PREVIEW_LEVEL_LABEL[preview]}
                chevron
                height={ROW}
                last
                onPress={receive ? () => setPicking(true) : undefined}
              />
            </View>
          </Section>

          <SettingsCard>
            <SystemRow isGranted={permission === 'granted'} onPress={change} />
          </SettingsCard>
        </ScrollView>
      </Screen>
      {isPicking && (
        <PreviewLevelSheet
          value={preview}
          onPick={(level) => {
            setPicking(false);
            void updateNotifyPrefs({ preview: level });
          }}
          onClose={() => setPicking(false)}
        />
      )}
    </>
  );
}

const Section = ({ title, children }: { title: string; children: React.ReactNode }) => (
  <SettingsGroup title={title}>
    <SettingsCard>{children}</SettingsCard>
  </SettingsGroup>
);

interface SwitchRowProps {
  label: string;
  value: boolean;
  /**
   * Whether notifications are off altogether. The switch is then shown as off, whatever its value
   * is.
   */
  off?: boolean;
  last?: boolean;
  onChange: (isOn: boolean) => Promise<void>;
}

function SwitchRow({ label, value, off = false, last, onChange }: SwitchRowProps) {
  const t = useT();
  return (
    <SettingsRow
      label={label}
      height={ROW}
      dim={off}
      last={last}
      dividerInset={S.lg}
      right={
        <AppSwitch
          value={value && !off}
          disabled={off}
          accessibilityLabel={t(label)}
          onValueChange={(isOn) => void onChange(isOn)}
        />
      }
    />
  );
}

interface SystemRowProps {
  isGranted: boolean;
  onPress: () => void;
}

/**
 * Opens the system's notification settings. Browsers have none, so there the row shows the current
 * permission and asks for it.
 */
function SystemRow({ isGranted, onPress }: SystemRowProps) {
  const isDone = isGranted && !HAS_APP_SETTINGS;
  const state = isGranted ? '已开启' : '未开启';
  return (
    <SettingsRow
      label="前往系统通知设置"
      value={HAS_APP_SETTINGS ? undefined : state}
      chevron={!isDone}
      height={ROW}
      last
      onPress={isDone ? undefined : onPress}
    />
  );
}

const ROW = 64;

const styles = StyleSheet.create({
  page: { gap: S.xl, padding: S.lg },
  warning: {
    ...T.caption,
    backgroundColor: C.warningSurface,
    borderRadius: R.md,
    color: C.warning,
    overflow: 'hidden',
    padding: S.md,
  },
  off: { opacity: 0.4 },
});
