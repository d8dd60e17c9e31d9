import type { ReactNode } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { C, FontFamily, R, S } from '@/theme/tokens';
import { usePushDiagnostics } from './use-push-diagnostics';

/** Shows why notifications don't arrive. It opens after five quick taps on the about page. */
export function PushDiagnosticsScreen() {
  const { text, copied, exportStatus, steps } = usePushDiagnostics();
  return (
    <Screen title="推送诊断" background={C.white}>
      <Row>
        <Step label="测试语音来电" onPress={steps.callByVoice} />
        <Step label="测试视频来电" onPress={steps.callByVideo} />
        <Step label="撤回横幅" onPress={steps.dismissCall} />
        <Step label="强制重登 token" onPress={steps.registerAnew} />
        <Step label="复制完整 token" onPress={steps.copyToken} />
      </Row>
      <Row>
        <Step label="刷新" onPress={steps.collect} />
        <Step label={copied === 'all' ? '已复制' : '复制全部'} onPress={steps.copyAll} />
        <Step
          label={copied === 'start' ? '已复制' : '只复制冷启动'}
          onPress={steps.copyColdStart}
        />
        <Step label="清空日志" onPress={steps.clearLog} />
        <Step label="换发 token" onPress={steps.renewToken} />
      </Row>
      <Row>
        <Step label="导出日志" onPress={steps.exportLog} />
        {exportStatus !== '' && (
          <AppText raw role="status" style={styles.status}>
            {exportStatus}
          </AppText>
        )}
      </Row>
      <ScrollView tabIndex={0} contentContainerStyle={styles.report}>
        <ScrollView horizontal tabIndex={0}>
          <AppText raw selectable style={styles.text}>
            {text}
          </AppText>
        </ScrollView>
      </ScrollView>
    </Screen>
  );
}

const Row = ({ children }: { children: ReactNode }) => <View style={styles.row}>{children}</View>;

const Step = ({ label, onPress }: { label: string; onPress: () => void }) => (
  <Pressable
    role="button"
    onPress={onPress}
    style={({ pressed }) => [styles.step, pressed && styles.pressed]}
  >
    <AppText style={styles.label}>{label}</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    borderBottomColor: C.divider,
    borderBottomWidth: StyleSheet.hairlineWidth,
    flexDirection: 'row',
    flexWrap: 'wrap',
    gap: S.sm,
    paddingHorizontal: S.lg,
    paddingVertical: S.sm,
  },
  step: {
    backgroundColor: C.divider,
    borderRadius: R.sm,
    paddingHorizontal: S.md,
    paddingVertical: S.sm,
  },
  pressed: { opacity: 0.6 },
  label: { color: C.ink, fontSize: 14, lineHeight: 20 },
  status: { color: C.textSecondary, flexShrink: 1, fontSize: 13, lineHeight: 18 },
  report: { padding: S.lg },
  text: { color: C.ink, fontFamily: FontFamily.monoRegular, fontSize: 11, lineHeight: 16 },
});
