import { ScrollView, StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { useRouteParams } from '@/hooks/use-route-params';
import { useLocale } from '@/i18n/i18n';
import { legalDoc } from '@/i18n/legal';
import type { LegalBlock, LegalRun } from '@/i18n/legal/blocks';
import { C, S, T } from '@/theme/tokens';

export default function LegalScreen() {
  const { doc } = useRouteParams<'doc'>();
  const { title, blocks } = legalDoc(useLocale(), doc === 'privacy' ? 'privacy' : 'terms');
  return (
    <Screen title={title} edges={['top', 'bottom']}>
      <ScrollView tabIndex={0} contentContainerStyle={styles.page}>
        {blocks.map((block, index) => (
          <View key={index} style={{ marginTop: spaceAbove(block, blocks[index - 1]) }}>
            <Block block={block} />
          </View>
        ))}
      </ScrollView>
    </Screen>
  );
}

function spaceAbove({ k }: LegalBlock, before: LegalBlock | undefined): number {
  if (!before) return 0;
  if (k === 'h') return 20;
  return k === 'li' && before.k === 'li' ? 6 : 8;
}

function Block({ block }: { block: LegalBlock }) {
  if (block.k === 'h') {
    return (
      <AppText role="heading" style={styles.heading}>
        {block.t}
      </AppText>
    );
  }
  const text = <Runs runs={block.s} />;
  if (block.k === 'p') return text;
  return (
    <View style={styles.item}>
      <AppText raw aria-hidden style={styles.bullet}>
        •
      </AppText>
      {text}
    </View>
  );
}

const Runs = ({ runs }: { runs: readonly LegalRun[] }) => (
  <AppText style={styles.text}>
    {runs.map((run) =>
      typeof run === 'string' ? (
        run
      ) : (
        <AppText key={run.b} style={styles.bold}>
          {run.b}
        </AppText>
      ),
    )}
  </AppText>
);

const styles = StyleSheet.create({
  page: { paddingBottom: S.xxl, paddingHorizontal: 20, paddingTop: S.sm },
  heading: { ...T.itemTitle, color: C.ink, lineHeight: 24 },
  text: { ...T.body, color: C.ink, flexShrink: 1 },
  bold: { ...T.bodyMedium, color: C.ink },
  item: { flexDirection: 'row' },
  bullet: { ...T.body, color: C.ink, flexShrink: 0, width: 16 },
});
