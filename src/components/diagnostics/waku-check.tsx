import { ScrollView, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { C, FontFamily, R, S, T } from '@/theme/tokens';
import { Btn } from './btn';
import { useRelayCheck } from './use-relay-check';

/**
 * Checks whether messages reach a relay and come back. No other screen leads here; it is opened by
 * its address.
 */
export function WakuCheck() {
  const { status, lines, steps } = useRelayCheck();
  return (
    <Screen background={C.white} edges={['top', 'bottom']}>
      <View style={styles.page}>
        <AppText role="heading" style={styles.heading}>
          {`Waku 自检 — state: ${status}`}
        </AppText>
        <View style={styles.buttons}>
          <Btn label="Connect" onPress={steps.connect} />
          <Btn label="Subscribe" onPress={steps.subscribe} />
          <Btn label="Send" onPress={steps.send} />
          <Btn label="Disconnect" onPress={steps.disconnect} />
        </View>
        <ScrollView role="log" style={styles.log} contentContainerStyle={styles.lines}>
          {lines.map((line, place) => (
            // The index is a stable key, because lines are only added at the end.
            <AppText raw key={place} selectable style={styles.line}>
              {line}
            </AppText>
          ))}
        </ScrollView>
      </View>
    </Screen>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, gap: S.lg, padding: S.lg },
  heading: { ...T.itemTitle, color: C.ink },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: S.sm },
  log: { backgroundColor: '#0B0F14', borderRadius: R.md, flex: 1 },
  lines: { padding: S.md },
  line: { color: '#7CFC9A', fontFamily: FontFamily.monoRegular, fontSize: 12, lineHeight: 18 },
});
