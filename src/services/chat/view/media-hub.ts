import type { Translator } from '@/i18n/create-i18n';
import { linkifySegments } from '@/lib/linkify';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { type MediaFrame, mediaFrameItems, parseMedia } from '@/services/chat/codecs/media-frame';
import { type MediaItem, mediaItemReady } from '@/services/chat/codecs/media-items';
import { ownTextOf } from '@/services/chat/codecs/own-text';
import { displayHost, type LinkPreview } from '@/services/chat/link-preview';

export type MediaHubTab = 'media' | 'file' | 'link';

export const MEDIA_HUB_TABS: readonly MediaHubTab[] = ['media', 'file', 'link'];

export interface MediaHubEntry {
  msgId: MessageRowId;
  index: number;
  item: MediaItem;
  name?: string;
  ts: number;
  localUri?: string;
}

export interface LinkHubEntry {
  msgId: MessageRowId;
  preview: LinkPreview;
  ts: number;
}

/** The entries of one month, newest first. */
export interface MediaHubSection<Entry> {
  title: string;
  entries: Entry[];
}

const SHOWN_IN: Partial<Record<MediaFrame['mediaType'], MediaHubTab>> = {
  image: 'media',
  video: 'media',
  file: 'file',
};

/**
 * Collects the pictures and videos in the given messages, or the files. Items that aren't uploaded
 * yet are left out.
 */
export function collectMedia(
  messages: readonly ChatMessage[],
  tab: 'media' | 'file',
  t: Translator,
): MediaHubSection<MediaHubEntry>[] {
  const entries = messages.filter(isReadable).flatMap((message) => {
    const frame = parseMedia(message.text);
    if (!frame || SHOWN_IN[frame.mediaType] !== tab) return [];
    return mediaFrameItems(frame).flatMap((item, index) =>
      mediaItemReady(item)
        ? {
            ...{ msgId: message.id, index, item, name: frame.name, ts: message.ts },
            localUri: message.pendingMediaUris?.[index] ?? localUriOf(message, index),
          }
        : [],
    );
  });
  return byMonth(entries, t);
}

/** The local copy of an item that was sent from this device. Received messages have none. */
const localUriOf = (
  { mediaUris, mediaUri }: Pick<ChatMessage, 'mediaUris' | 'mediaUri'>,
  index: number,
): string | undefined => mediaUris?.[index] ?? (index === 0 ? mediaUri : undefined);

/** Collects the links in the messages, without those in the quoted parts of replies. */
export function collectLinks(
  messages: readonly ChatMessage[],
  t: Translator,
): MediaHubSection<LinkHubEntry>[] {
  const entries = messages.filter(isReadable).flatMap(({ id: msgId, text, ts, linkPreview }) => {
    const urls = linkifySegments(ownTextOf(text)).flatMap(({ url }) => url ?? []);
    const bare = urls
      .filter((url) => url !== linkPreview?.url)
      .map((url): LinkPreview => ({ url, siteName: displayHost(url) }));
    const previews = linkPreview ? [linkPreview, ...bare] : bare;
    return previews.map((preview) => ({ msgId, preview, ts }));
  });
  return byMonth(entries, t);
}

const isReadable = ({ undecryptable, system }: ChatMessage): boolean => !undecryptable && !system;

function byMonth<Entry extends { ts: number }>(
  entries: readonly Entry[],
  t: Translator,
): MediaHubSection<Entry>[] {
  const sections: MediaHubSection<Entry>[] = [];
  for (const entry of [...entries].sort((a, b) => b.ts - a.ts)) {
    const date = new Date(entry.ts);
    const title = t('{y} 年 {mon} 月', { y: date.getFullYear(), mon: date.getMonth() + 1 });
    const last = sections.at(-1);
    if (last?.title === title) last.entries.push(entry);
    else sections.push({ title, entries: [entry] });
  }
  return sections;
}
