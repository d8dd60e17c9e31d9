import { router } from 'expo-router';
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { MediaHubEmptyState } from '@/components/media/hub/media-hub-empty-state';
import { FileList, LinkList, MediaGrid } from '@/components/media/hub/media-hub-lists';
import { MediaGalleryModal } from '@/components/media/media-gallery-modal';
import { AppText } from '@/components/ui/app-text';
import { Screen, ScreenMessageText } from '@/components/ui/screen';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useT } from '@/i18n/i18n';
import type { Conversation } from '@/services/chat/chat-records';
import {
  collectLinks,
  collectMedia,
  MEDIA_HUB_TABS,
  type MediaHubEntry,
  type MediaHubSection,
  type MediaHubTab,
} from '@/services/chat/view/media-hub';
import { requestLocate, useChatsLoaded } from '@/state/chats';
import { identityContext } from '@/state/identity-context';
import { C } from '@/theme/tokens';

const LABELS: Record<MediaHubTab, string> = { media: '媒体', file: '文件', link: '链接' };

/** The pictures, videos, files and links of one conversation. */
export default function MediaHubScreen() {
  const conversation = useRouteConversation('convId');
  const isLoaded = useChatsLoaded();
  const [tab, setTab] = useState<MediaHubTab>('media');
  return (
    <Screen title="媒体文件">
      <View role="tablist" style={styles.tabs}>
        {MEDIA_HUB_TABS.map((name) => (
          <Pressable
            key={name}
            role="tab"
            aria-selected={name === tab}
            onPress={() => setTab(name)}
            style={styles.tab}
          >
            <AppText style={[styles.label, name === tab && styles.openLabel]}>
              {LABELS[name]}
            </AppText>
            {name === tab && <View style={styles.bar} />}
          </Pressable>
        ))}
      </View>
      {conversation ? (
        <Content key={conversation.id} conversation={conversation} tab={tab} />
      ) : (
        isLoaded && <ScreenMessageText>会话不存在</ScreenMessageText>
      )}
    </Screen>
  );
}

interface ContentProps {
  conversation: Conversation;
  tab: MediaHubTab;
}

function Content({ conversation, tab }: ContentProps) {
  const { id, groupId, messages } = conversation;
  const t = useT();
  if (tab === 'link') {
    const sections = collectLinks(messages, t);
    return sections.length > 0 ? (
      <LinkList sections={sections} />
    ) : (
      <MediaHubEmptyState tab={tab} />
    );
  }

  const sections = collectMedia(messages, tab, t);
  if (sections.length === 0) return <MediaHubEmptyState tab={tab} />;
  if (tab === 'media') return <Media sections={sections} />;
  return (
    <FileList
      sections={sections}
      onOpen={({ msgId }) => {
        requestLocate(id, msgId);
        const pathname = groupId ? '/group/[id]' : '/chat/[id]';
        router.push({ pathname, params: { id } });
      }}
    />
  );
}

/** The pictures and videos, by month. A press on one opens a gallery with those of all months. */
function Media({ sections }: { sections: MediaHubSection<MediaHubEntry>[] }) {
  const [opened, setOpened] = useState<{
    entries: MediaHubEntry[];
    start: number;
    generation: number;
  }>();

  function open(entry: MediaHubEntry): void {
    const entries = sections.flatMap((section) => section.entries);
    const generation = identityContext.currentIdentityGeneration();
    setOpened({ entries, start: entries.indexOf(entry), generation });
  }

  return (
    <>
      <MediaGrid sections={sections} onOpen={open} />
      {opened && (
        <MediaGalleryModal
          items={opened.entries.map(({ item }) => item)}
          start={opened.start}
          source={opened}
          localUris={opened.entries.map(({ localUri }) => localUri)}
          autoDownloadImages={false}
          onClose={() => setOpened(undefined)}
        />
      )}
    </>
  );
}

const styles = StyleSheet.create({
  tabs: {
    borderBottomColor: C.divider,
    borderBottomWidth: 1,
    flexDirection: 'row',
    height: 45,
  },
  tab: { alignItems: 'center', flex: 1, justifyContent: 'center' },
  label: { color: C.textSecondary, fontSize: 15, lineHeight: 18 },
  openLabel: { color: C.inkAccent, fontWeight: '500' },
  bar: {
    backgroundColor: C.inkAccent,
    borderRadius: 2,
    bottom: 0,
    height: 3,
    position: 'absolute',
    width: 30,
  },
});
