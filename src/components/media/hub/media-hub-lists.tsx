import type { ReactElement } from 'react';
import { FlatList, Pressable, StyleSheet, View } from 'react-native';
import { LinkPreviewCard } from '@/components/media/link-preview-card';
import { MediaFileCard } from '@/components/message/media-file-card';
import { AppText } from '@/components/ui/app-text';
import { BoundedCell } from '@/components/ui/boundary';
import { formatListTime } from '@/lib/time-format';
import type { LinkHubEntry, MediaHubEntry, MediaHubSection } from '@/services/chat/view/media-hub';
import { C, S } from '@/theme/tokens';
import { GridCell } from './media-hub-grid-cell';

const COLUMNS = 3;

interface MonthsProps<Entry> {
  sections: readonly MediaHubSection<Entry>[];
  /** Number of entries in a row. */
  columns?: number;
  renderRow: (entries: readonly Entry[]) => ReactElement;
}

/** A list of months, each with its name above its entries. */
function MonthList<Entry>({ sections, columns = 1, renderRow }: MonthsProps<Entry>) {
  const rows = sections.flatMap(({ title, entries }) => {
    const count = Math.ceil(entries.length / columns);
    const lines = Array.from({ length: count }, (_, line) =>
      entries.slice(line * columns, (line + 1) * columns),
    );
    return [title, ...lines];
  });
  return (
    <FlatList
      contentContainerStyle={styles.list}
      data={rows}
      // In the browser the app keeps blob URLs for only 200 pictures. If more rows were drawn in
      // advance, it would revoke some URLs before their pictures have loaded.
      windowSize={5}
      // The index is the only unique key, because a message can contain the same link twice.
      keyExtractor={(_, index) => String(index)}
      CellRendererComponent={BoundedCell}
      renderItem={({ item }) =>
        typeof item === 'string' ? (
          <AppText raw role="heading" style={styles.month}>
            {item}
          </AppText>
        ) : (
          renderRow(item)
        )
      }
    />
  );
}

interface MediaProps {
  sections: readonly MediaHubSection<MediaHubEntry>[];
  onOpen: (entry: MediaHubEntry) => void;
}

export const MediaGrid = ({ sections, onOpen }: MediaProps) => (
  <MonthList
    columns={COLUMNS}
    sections={sections}
    renderRow={(entries) => (
      <View style={styles.gridRow}>
        {entries.map((entry) => (
          <View key={`${entry.msgId}:${entry.index}`} style={styles.gridCell}>
            <GridCell entry={entry} onPress={() => onOpen(entry)} />
          </View>
        ))}
      </View>
    )}
  />
);

/** A list of files. A press beside a file's card opens the message that it came with. */
export const FileList = ({ sections, onOpen }: MediaProps) => (
  <MonthList
    sections={sections}
    renderRow={([entry]) =>
      entry ? (
        <Pressable onPress={() => onOpen(entry)} style={styles.file}>
          <MediaFileCard
            frame={{ ...entry.item, mediaType: 'file', name: entry.name }}
            localUri={entry.localUri}
            meta={formatListTime(entry.ts)}
            mine={false}
          />
        </Pressable>
      ) : (
        <View />
      )
    }
  />
);

interface LinkProps {
  sections: readonly MediaHubSection<LinkHubEntry>[];
}

export const LinkList = ({ sections }: LinkProps) => (
  <MonthList
    sections={sections}
    renderRow={(entries) => (
      <View style={styles.link}>
        {entries.map(({ msgId, preview }) => (
          <LinkPreviewCard key={msgId} preview={preview} />
        ))}
      </View>
    )}
  />
);

const styles = StyleSheet.create({
  list: { paddingBottom: S.xl },
  month: {
    color: C.textSecondary,
    fontSize: 13,
    lineHeight: 15.6,
    paddingBottom: S.sm,
    paddingHorizontal: S.lg,
    paddingTop: S.lg,
  },
  gridRow: { flexDirection: 'row' },
  gridCell: { padding: 1, width: `${100 / COLUMNS}%` },
  file: { alignItems: 'flex-start', paddingHorizontal: S.xs },
  link: { paddingBottom: S.sm, paddingHorizontal: S.lg },
});
