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

/** All videos of the room, and the camera before it is sent. */
export function VideoTiles({ preview }: { preview: SfuTrack | undefined }) {
  const t = useT();
  const { localParticipant, remoteParticipants } = liveKitClient.raw ?? {};
  const tiles = [
    ...(preview
      ? [{ key: 'preview', label: t('本地预览(未发布、不经 room)'), track: preview }]
      : []),
    ...(localParticipant ? videosOf(localParticipant, t('本机')) : []),
    ...[...(remoteParticipants?.values() ?? [])].flatMap((other) => videosOf(other, t('远端'))),
  ];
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

function videosOf({ identity, trackPublications }: SfuParticipant<SfuPublication>, who: string) {
  return [...trackPublications.values()].flatMap(({ kind, track, trackSid }) =>
    track && kind === Track.Kind.Video
      ? [{ key: `${identity}:${trackSid}`, label: `${who} ${identity.slice(0, 16)}…`, track }]
      : [],
  );
}

const styles = StyleSheet.create({
  tile: { gap: S.xs },
  label: { ...T.tiny, color: CallColors.subText },
  video: { backgroundColor: 'black', height: 200 },
});
