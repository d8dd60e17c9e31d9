import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { IconActSearch22, IconShare20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Backdrop } from '@/components/ui/backdrop';
import { PageLayer } from '@/components/ui/page-layer';
import { useT } from '@/i18n/i18n';
import { C, R, S, T } from '@/theme/tokens';
import { HEADER_HEIGHT } from './preview-header';
import type { DocumentView } from './use-document-view';

interface Props {
  view: DocumentView;
  /** Whether the file can be searched and zoomed. */
  isDocument: boolean;
  onShare: () => void;
}

/** A menu above the whole preview. A press beside the menu closes it. */
export function PreviewMenu({ view, isDocument, onShare }: Props) {
  const close = () => view.showMenu(false);
  return (
    <PageLayer opening="更多" onClose={close} style={styles.layer}>
      <Backdrop onPress={close} style={StyleSheet.absoluteFill}>
        <Backdrop style={styles.card}>
          {isDocument && <ZoomRow zoom={view.zoom} onZoom={view.zoomBy} />}
          <View role="menu">
            <MenuRow
              label="分享"
              icon={<IconShare20 />}
              onPress={() => {
                close();
                onShare();
              }}
            />
            {isDocument && (
              <>
                <View style={styles.line} />
                <MenuRow
                  label="搜索"
                  icon={<IconActSearch22 size={20} />}
                  onPress={view.openSearch}
                />
              </>
            )}
          </View>
        </Backdrop>
      </Backdrop>
    </PageLayer>
  );
}

function ZoomRow({ zoom, onZoom }: { zoom: number; onZoom: (direction: 1 | -1) => void }) {
  const t = useT();
  return (
    <View style={styles.zoom}>
      <ZoomButton label={t('缩小显示')} size={14} onPress={() => onZoom(-1)} />
      <AppText raw role="status" style={styles.percent}>{`${zoom}%`}</AppText>
      <ZoomButton label={t('放大')} size={22} onPress={() => onZoom(1)} />
    </View>
  );
}

interface ZoomButtonProps {
  label: string;
  size: number;
  onPress: () => void;
}

const ZoomButton = ({ label, size, onPress }: ZoomButtonProps) => (
  <Pressable
    role="button"
    aria-label={label}
    onPress={onPress}
    style={({ pressed }) => [styles.zoomButton, pressed && styles.pressed]}
  >
    <AppText raw style={[styles.letter, { fontSize: size, lineHeight: size * 1.2 }]}>
      A
    </AppText>
  </Pressable>
);

interface MenuRowProps {
  label: string;
  icon: ReactNode;
  onPress: () => void;
}

const MenuRow = ({ label, icon, onPress }: MenuRowProps) => (
  <Pressable
    role="menuitem"
    onPress={onPress}
    style={({ pressed }) => [styles.row, pressed && styles.pressed]}
  >
    {icon}
    <AppText style={styles.label}>{label}</AppText>
  </Pressable>
);

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, zIndex: 5 },
  card: {
    backgroundColor: C.white,
    borderRadius: R.lg,
    boxShadow: '0px 10px 30px rgba(0, 0, 0, 0.16)',
    overflow: 'hidden',
    position: 'absolute',
    right: S.lg,
    top: HEADER_HEIGHT,
    width: 208,
  },
  zoom: {
    alignItems: 'center',
    borderBottomColor: C.bgPage,
    borderBottomWidth: S.sm,
    flexDirection: 'row',
  },
  zoomButton: { alignItems: 'center', flex: 1, height: 52, justifyContent: 'center' },
  letter: { color: C.ink },
  percent: { ...T.hint, color: C.textSecondary, minWidth: 48, textAlign: 'center' },
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 48,
    paddingHorizontal: S.lg,
  },
  pressed: { backgroundColor: C.bgPage },
  label: { ...T.menuItem, color: C.ink },
  line: { backgroundColor: C.divider, height: 1, marginHorizontal: S.lg },
});
