import {
  type ComponentType,
  type ReactNode,
  useEffect,
  useState,
  useSyncExternalStore,
} from 'react';
import { FlatList, Pressable, StyleSheet, View } from 'react-native';
import { FileNameText } from '@/components/file-preview/file-name-text';
import { IconFile16, IconPickAlbum24, IconPickFile20 } from '@/components/icons';
import type { IconProps } from '@/components/icons/glyph';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import { logFailure } from '@/lib/errors';
import { formatBytes } from '@/lib/format-bytes';
import { formatFileDateTime } from '@/lib/time-format';
import type { SentFile } from '@/services/chat/chat-records';
import { queryRecentSentFiles } from '@/services/chat/recent-sent-files';
import { identityContext } from '@/state/identity-context';
import { C, R, S } from '@/theme/tokens';

interface Props {
  bottomPadding?: number;
  onBackToAlbum: () => void;
  onSystemFile: () => void;
  /**
   * `payload` is the content of the earlier message with this file. It is sent again as it is, so
   * the file needn't be uploaded again.
   */
  onSendRecentFile: (payload: string) => void;
}

/**
 * The list of files to attach. It is mounted anew when another identity signs in, which must not
 * see these files.
 */
export function FilePickerView(props: Props) {
  const { subscribeCurrentIdentity, currentIdentityGeneration } = identityContext;
  const generation = useSyncExternalStore(subscribeCurrentIdentity, currentIdentityGeneration);
  return <FilePickerContent key={generation} {...props} />;
}

function FilePickerContent({ bottomPadding, onSendRecentFile, ...props }: Props) {
  const files = useRecentSentFiles();
  return (
    <View style={styles.page}>
      <View style={styles.card}>
        <Entry Icon={IconPickAlbum24} label="从相册中选择" onPress={props.onBackToAlbum} />
        <View style={styles.rule} />
        <Entry Icon={IconPickFile20} label="从文件中选择" onPress={props.onSystemFile} />
      </View>
      <AppText role="heading" style={styles.heading}>
        最近发送的文件
      </AppText>
      <FlatList
        data={files}
        keyExtractor={({ msgId }) => msgId}
        renderItem={({ item }) => (
          <SentFileRow file={item} onPress={() => onSendRecentFile(item.payload)} />
        )}
        ItemSeparatorComponent={Rule}
        ListEmptyComponent={
          files ? <AppText style={styles.empty}>还没有发送过文件</AppText> : <Spinner />
        }
        contentContainerStyle={{ paddingBottom: bottomPadding }}
        keyboardShouldPersistTaps="always"
      />
    </View>
  );
}

/** The files that the signed-in identity has sent lately. Undefined until they have been read. */
function useRecentSentFiles(): SentFile[] | undefined {
  const [files, setFiles] = useState<SentFile[]>();
  useEffect(() => {
    let isShown = true;
    const reading = Promise.resolve(queryRecentSentFiles());
    reading.catch(logFailure('[album] 读最近发送的文件失败:')).then((found) => {
      if (isShown) setFiles(found ?? []);
    });
    return () => {
      isShown = false;
    };
  }, []);
  return files;
}

interface EntryProps {
  Icon: ComponentType<IconProps>;
  label: string;
  onPress: () => void;
}

const Entry = ({ Icon, label, onPress }: EntryProps) => (
  <Row onPress={onPress}>
    <Icon size={20} color={C.inkAccent} />
    <AppText style={styles.label}>{label}</AppText>
  </Row>
);

const SentFileRow = ({ file, onPress }: { file: SentFile; onPress: () => void }) => (
  <Row onPress={onPress}>
    <View style={styles.tile}>
      <IconFile16 size={20} color={C.textSecondary} />
    </View>
    <View style={styles.texts}>
      <FileNameText name={file.name} style={styles.name} />
      <AppText raw numberOfLines={1} style={styles.details}>
        {`${formatBytes(file.size)} · ${formatFileDateTime(file.ts)}`}
      </AppText>
    </View>
  </Row>
);

const Row = ({ children, onPress }: { children: ReactNode; onPress: () => void }) => (
  <Pressable
    onPress={onPress}
    role="button"
    style={({ pressed }) => [styles.row, pressed && styles.pressed]}
  >
    {children}
  </Pressable>
);

const Rule = () => <View style={styles.rule} />;

const styles = StyleSheet.create({
  page: { flex: 1, gap: S.md },
  card: {
    borderColor: C.divider,
    borderRadius: R.lg,
    borderWidth: 1,
    marginHorizontal: S.lg,
    overflow: 'hidden',
  },
  rule: { backgroundColor: C.divider, height: 1, marginHorizontal: S.lg },
  heading: {
    color: C.textSecondary,
    fontSize: 13,
    fontWeight: '500',
    lineHeight: 18,
    marginHorizontal: S.lg,
    marginTop: S.sm,
  },
  empty: {
    color: C.textTertiary,
    fontSize: 13,
    lineHeight: 18,
    marginTop: 40,
    textAlign: 'center',
  },
  row: { alignItems: 'center', flexDirection: 'row', gap: S.md, padding: S.lg },
  pressed: { backgroundColor: C.conversationSelected },
  label: { color: C.ink, fontSize: 15, lineHeight: 18 },
  tile: {
    alignItems: 'center',
    backgroundColor: C.bgPage,
    borderRadius: R.sm,
    height: 40,
    justifyContent: 'center',
    width: 40,
  },
  texts: { flex: 1, gap: S.xs, minWidth: 0 },
  name: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  details: { color: C.textSecondary, fontSize: 13, lineHeight: 15.6 },
});
