import { FlatList, Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { formatFileNameForDisplay } from '@/components/file-preview/file-name-display';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import type { ZipEntry } from '@/platform/storage/zip';
import { C, R, S, T } from '@/theme/tokens';
import { ArchiveRow, ROW_TEXT_START, useRowHeight } from './archive-row';
import { formatArchiveSize } from './archive-size';
import { ZipFileIcon } from './zip-file-icon';
import { type ZipFolderItem, zipFileCount, zipFolderItems } from './zip-preview-rules';

interface Props {
  archiveName: string;
  /** Size of the packed archive in bytes. */
  archiveSize: number;
  entries: ZipEntry[];
  /** "" for the archive's top folder, otherwise a path that ends in "/". */
  folder: string;
  /** Path of the file or folder that was shown before. The list scrolls to its row. */
  cameFrom: string;
  /** Shows the list of files instead of the page with the archive's name and size. */
  listOpen: boolean;
  onOpenList: () => void;
  onFolder: (folder: string) => void;
  onFile: (item: ZipFolderItem) => void;
}

export const ZipArchiveView = (props: Props) =>
  props.listOpen ? <ArchiveFolder {...props} /> : <ArchivePage {...props} />;

function ArchivePage({ archiveName, archiveSize, entries, onOpenList }: Props) {
  const t = useT();
  const count = t('共 {count} 个文件', { count: zipFileCount(entries) });
  return (
    <View style={styles.page}>
      <View style={styles.above} />
      <View style={styles.facts}>
        <ZipFileIcon />
        <AppText raw numberOfLines={2} style={styles.name}>
          {formatFileNameForDisplay(archiveName)}
        </AppText>
        <AppText raw style={styles.details}>
          {`${formatArchiveSize(archiveSize)} · ${count}`}
        </AppText>
      </View>
      <Pressable
        role="button"
        onPress={onOpenList}
        style={({ pressed }) => [styles.button, pressed && styles.pressed]}
      >
        <AppText style={styles.buttonText}>查看压缩包内容</AppText>
      </Pressable>
    </View>
  );
}

function ArchiveFolder({ archiveName, entries, folder, cameFrom, onFolder, onFile }: Props) {
  const height = useRowHeight();
  const items = zipFolderItems(entries, folder);
  const last = items.findIndex(({ path }) =>
    path.endsWith('/') ? cameFrom.startsWith(path) : cameFrom === path,
  );
  // A list that can't scroll has to begin at its first row: it would never draw the rows above
  // another one.
  const canScroll =
    items.length * (height + RULE) + BELOW_ROWS > useWindowDimensions().height - AROUND_LIST;
  return (
    <View style={styles.page}>
      <Crumbs archiveName={archiveName} folder={folder} onFolder={onFolder} />
      <FlatList
        key={folder}
        data={items}
        keyExtractor={({ path }) => path}
        renderItem={({ item }) => (
          <ArchiveRow
            item={item}
            height={height}
            onPress={() => (item.isDirectory ? onFolder(item.path) : onFile(item))}
          />
        )}
        ItemSeparatorComponent={Rule}
        getItemLayout={(_, index) => ({
          ...{ index, length: height },
          offset: index * (height + RULE),
        })}
        initialScrollIndex={canScroll ? Math.max(0, last - ROWS_ABOVE) : 0}
        style={styles.list}
        contentContainerStyle={styles.rows}
      />
    </View>
  );
}

/** The path to the current folder. A press on one of its parts opens that folder. */
function Crumbs({
  archiveName,
  folder,
  onFolder,
}: Pick<Props, 'archiveName' | 'folder' | 'onFolder'>) {
  const names = folder.split('/').slice(0, -1);
  const crumbs = [
    { name: archiveName.replace(/\.(?:zip|xmind)$/i, ''), path: '' },
    ...names.map((name, at) => ({ name, path: `${names.slice(0, at + 1).join('/')}/` })),
  ];
  return (
    <View style={styles.crumbs}>
      {crumbs.map(({ name, path }, at) => (
        <View key={path} style={[styles.crumb, name.length > SHORT && styles.longCrumb]}>
          {at > 0 && (
            <AppText raw aria-hidden style={styles.slash}>
              /
            </AppText>
          )}
          <Pressable role="button" onPress={() => onFolder(path)} style={styles.link}>
            <AppText
              raw
              numberOfLines={1}
              style={[styles.linkText, at > 0 && path === folder && styles.current]}
            >
              {formatFileNameForDisplay(name)}
            </AppText>
          </Pressable>
        </View>
      ))}
    </View>
  );
}

const Rule = () => <View style={styles.rule} />;

const WIDEST = 338;

const RULE = 1;

/** Number of rows shown above the file or folder that the user comes from. */
const ROWS_ABOVE = 2;

/** If the path is too long for its line, names with more letters than this are shortened first. */
const SHORT = 8;

/** Room below the last rows, where the share button floats. */
const BELOW_ROWS = 112;

/** The window is at least this much higher than the list. */
const AROUND_LIST = 120;

const styles = StyleSheet.create({
  page: { alignItems: 'center', flex: 1 },
  // The free space above the archive's icon, which shrinks on a low page.
  above: { flexShrink: 1, height: '20%' },
  facts: {
    alignItems: 'center',
    flexShrink: 0,
    gap: S.sm,
    minHeight: '42%',
    paddingBottom: S.lg,
    paddingHorizontal: S.xxl,
  },
  name: { ...T.itemTitle, color: C.ink, marginTop: S.sm, textAlign: 'center' },
  details: { ...T.caption, color: C.textSecondary, textAlign: 'center' },
  button: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderColor: C.inkAccent,
    borderRadius: R.md,
    borderWidth: 1,
    height: 50,
    justifyContent: 'center',
    maxWidth: WIDEST,
    width: '84%',
  },
  pressed: { opacity: 0.6 },
  buttonText: { ...T.buttonText, color: C.inkAccent },

  crumbs: {
    alignSelf: 'stretch',
    flexDirection: 'row',
    height: 40,
    overflow: 'hidden',
    paddingHorizontal: S.lg,
  },
  crumb: { alignItems: 'center', flexDirection: 'row', flexShrink: 1, minWidth: 40 },
  longCrumb: { flexShrink: 1e6 },
  slash: { ...T.hint, color: C.textTertiary, marginHorizontal: S.xs },
  link: { flexShrink: 1, height: '100%', justifyContent: 'center', minWidth: 0 },
  linkText: { ...T.hintMedium, color: C.inkAccent },
  current: { ...T.hint, color: C.textSecondary },
  list: { alignSelf: 'stretch', backgroundColor: C.white },
  rows: { paddingBottom: BELOW_ROWS },
  rule: { backgroundColor: C.divider, height: RULE, marginLeft: ROW_TEXT_START },
});
