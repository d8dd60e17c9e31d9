import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { ScrollView, StyleSheet } from 'react-native';
import { useTranslatePrefs } from '@/components/translation/use-translate-prefs';
import { YesNoSheet } from '@/components/translation/yes-no-sheet';
import { AppSwitch } from '@/components/ui/app-switch';
import { Screen } from '@/components/ui/screen';
import { SettingsCard, SettingsRow } from '@/components/ui/settings-card';
import { useT } from '@/i18n/i18n';
import { languageNative } from '@/services/translation/language-names';
import { S } from '@/theme/tokens';

/**
 * The titles of two settings. The first needs the automatic translation of received messages to be
 * on, the second that of sent ones.
 */
const QUESTIONS = { onlyTranslation: '仅显示译文', sendConfirm: '发送确认' } as const;

type Choice = keyof typeof QUESTIONS;

/** The settings for translating messages automatically. */
export default function TranslateChatScreen() {
  const t = useT();
  const { prefs, save } = useTranslatePrefs();
  const [asked, setAsked] = useState<Choice>();

  // Whether `onlyTranslation` or `sendConfirm` is stored as on, although the switch that it depends
  // on is off. This screen then turns it off.
  const isStray =
    !!prefs &&
    ((!prefs.receiveOn && prefs.onlyTranslation) || (!prefs.sendOn && prefs.sendConfirm));
  useEffect(() => {
    if (!isStray) return;
    void save({
      ...(!prefs?.receiveOn && { onlyTranslation: false }),
      ...(!prefs?.sendOn && { sendConfirm: false }),
    });
  });

  if (!prefs) return <Screen title="聊天自动翻译" edges={['top', 'bottom']} />;
  const { receiveOn, sendOn } = prefs;
  const answer = (choice: Choice) => (prefs[choice] ? '是' : '否');
  return (
    <Screen title="聊天自动翻译" edges={['top', 'bottom']}>
      <ScrollView contentContainerStyle={styles.page}>
        <SettingsCard>
          <SettingsRow
            label="自动翻译收到的消息"
            right={
              <AppSwitch
                accessibilityLabel={t('自动翻译收到的消息')}
                value={receiveOn}
                onValueChange={(on) =>
                  save({ receiveOn: on, ...(!on && { onlyTranslation: false }) })
                }
              />
            }
          />
          <SettingsRow
            compact
            label="收到的消息翻译为"
            mutedLabel={!receiveOn}
            value={languageNative(prefs.translateLang)}
          />
          <SettingsRow
            compact
            chevron
            last
            label={QUESTIONS.onlyTranslation}
            mutedLabel={!receiveOn}
            value={answer('onlyTranslation')}
            onPress={receiveOn ? () => setAsked('onlyTranslation') : undefined}
          />
        </SettingsCard>
        <SettingsCard>
          <SettingsRow
            label="自动翻译发出的消息"
            right={
              <AppSwitch
                accessibilityLabel={t('自动翻译发出的消息')}
                value={sendOn}
                onValueChange={(on) => save({ sendOn: on, ...(!on && { sendConfirm: false }) })}
              />
            }
          />
          <SettingsRow
            compact
            chevron
            label="发出的消息翻译为"
            mutedLabel={!sendOn}
            value={languageNative(prefs.sendLang)}
            onPress={sendOn ? () => router.push('/translate-lang?field=send') : undefined}
          />
          <SettingsRow
            compact
            chevron
            last
            label={QUESTIONS.sendConfirm}
            mutedLabel={!sendOn}
            value={answer('sendConfirm')}
            onPress={sendOn ? () => setAsked('sendConfirm') : undefined}
          />
        </SettingsCard>
      </ScrollView>
      {asked && (
        <YesNoSheet
          question={QUESTIONS[asked]}
          onEnd={(isYes) => {
            setAsked(undefined);
            if (isYes !== undefined) void save({ [asked]: isYes });
          }}
        />
      )}
    </Screen>
  );
}

const styles = StyleSheet.create({ page: { gap: S.lg, padding: S.lg } });
