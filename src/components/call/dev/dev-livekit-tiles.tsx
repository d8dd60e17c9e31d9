import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import {
  type SfuParticipant,
  type SfuPublication,
  type SfuTrack,
  Track,
} from '@/platform/calls/sfu-media';
import { SfuVideoView } from '@/platform/calls/sfu-video-view';
import { liveKitClient } from '@/services/call-media/media-client';
import { CallColors } from '@/theme/call-design';
import { S, T } from '@/theme/tokens';
import { Card, Note } from './dev-livekit-blocks';

export interface RoomVideo {
  key: string;
  identity: string;
  isLocal: boolean;
  track: SfuTrack;
}

/** All videos that are sent to the room or received from it. */
export function roomVideos(): RoomVideo[] {
  const { localParticipant, remoteParticipants } = liveKitClient.raw ?? {};
  const others = [...(remoteParticipants?.values() ?? [])];
  return [
    ...(localParticipant ? videosOf(localParticipant, true) : []),
    ...others.flatMap((other) => videosOf(other, false)),
  ];
}

const videosOf = (
  { identity, trackPublications }: SfuParticipant<SfuPublication>,
  isLocal: boolean,
): RoomVideo[] =>
  [...trackPublications.values()].flatMap(({ kind, track, trackSid }) =>
    track && kind === Track.Kind.Video
      ? [{ key: `${identity}:${trackSid}`, identity, isLocal, track }]
      : [],
  );

interface Props {
  /** This device's camera, before its video is sent. */
  preview: SfuTrack | undefined;
  videos: readonly RoomVideo[];
}

export function VideoTiles({ preview, videos }: Props) {
  const t = useT();
  const tiles = videos.map(({ key, identity, isLocal, track }) => ({
    key,
    label: `${t(isLocal ? '本机' : '远端')} ${identity.slice(0, 16)}…`,
    track,
  }));
  if (preview) {
    tiles.unshift({ key: 'preview', label: t('本地预览(未发布、不经 room)'), track: preview });
  }
  return (
    <Card title={t('⑤ 画面({count} 路)', { count: tiles.length })}>
      {tiles.length === 0 && (
        <Note text="暂无视频轨。**点 0 号即可出现本地预览**(不需要 SFU);远端画面要连上后才有,远端出现但全是雪花 = 密钥没对上。" />
      )}
      {tiles.map(({ key, label, track }) => (
        <View key={key} style={styles.tile}>
          <AppText raw style={styles.label}>
            {label}
          </AppText>
          <SfuVideoView track={track} fit="contain" style={styles.video} />
        </View>
      ))}
    </Card>
  );
}

const styles = StyleSheet.create({
  tile: { gap: S.xs },
  label: { ...T.tiny, color: CallColors.subText },
  video: { backgroundColor: 'black', height: 200 },
});
