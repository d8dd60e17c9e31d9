import { router } from 'expo-router';
import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { MemberCard } from '@/components/call/member-card';
import { Boundary } from '@/components/ui/boundary';
import { layoutVideoTiles, rowsOfVideoTiles } from '@/services/chat/view/meeting-view';
import type { ConferenceMember, ConferenceState } from '@/services/conference/conference-store';
import { ConfMetrics } from '@/theme/call-design';
import { ConferenceMemberRow } from './conference-member-row';
import { ConferenceVideoTile } from './conference-video-tile';
import type { ConferenceControls } from './hooks/use-conference-controls';
import type { ConferenceMembers } from './hooks/use-conference-members';
import { isSelfReconnecting } from './reconnect-text';

interface Props {
  conference: ConferenceState;
  joined: boolean;
  isHost: boolean;
  controls: ConferenceControls;
  people: ConferenceMembers;
  /** Drawn below the members. */
  children?: ReactNode;
}

/** Shows members in tiles if their video can be seen, and the others below them in a list. */
export function ConferenceListView(props: Props) {
  const { conference, joined, isHost, controls } = props;
  const { bottom } = useSafeAreaInsets();
  const hasVideo = ({ isSelf, videoOn }: ConferenceMember) =>
    isSelf ? controls.cameraOn : videoOn;
  const seen = joined ? conference.members.filter(hasVideo) : [];
  const unseen = conference.members.filter((member) => !seen.includes(member));
  return (
    <ScrollView contentContainerStyle={[styles.content, { paddingBottom: 220 + bottom }]}>
      {seen.length > 0 && <Tiles {...props} members={seen} />}
      {(unseen.length > 0 || isHost) && <Rows {...props} members={unseen} />}
      {props.children}
    </ScrollView>
  );
}

interface PartProps extends Props {
  members: readonly ConferenceMember[];
}

function Tiles({ conference, controls, people: { setStageDid }, members }: PartProps) {
  const isAlone = isSelfReconnecting(conference);
  const rows = rowsOfVideoTiles(layoutVideoTiles(members.map(({ did }) => did)));
  return (
    <View style={styles.tiles}>
      {rows.map((row) => (
        <View key={row[0]?.did} style={styles.tileRow}>
          {members
            .filter(({ did }) => row.some((tile) => tile.did === did))
            .map(
              ({ did, profileDid, name, isSelf, micOn, mutedByHost, speaking, reconnecting }) => (
                <Boundary key={did} value={name}>
                  <ConferenceVideoTile
                    did={did}
                    profileDid={profileDid}
                    name={name}
                    isSelf={isSelf}
                    micOn={isSelf ? controls.micOn : micOn && !mutedByHost}
                    speaking={speaking}
                    muted={mutedByHost}
                    mirror={isSelf && conference.cameraFacing === 'front'}
                    reconnecting={!isSelf && (reconnecting || isAlone)}
                    style={styles.tile}
                    onPress={() => setStageDid(did)}
                  />
                </Boundary>
              ),
            )}
        </View>
      ))}
    </View>
  );
}

function Rows({ conference: { groupId }, joined, isHost, controls, people, members }: PartProps) {
  const { setStageDid, openMenu, menuMember, toggleMute } = people;
  const invite = () => router.push({ pathname: '/call/conference-invite', params: { groupId } });
  return (
    <MemberCard addLabel="添加成员" onAdd={isHost ? invite : undefined}>
      {members.map((member) => {
        const { did, isSelf } = member;
        const mute = isHost ? () => toggleMute(did) : undefined;
        return (
          <Boundary key={did} value={member}>
            <ConferenceMemberRow
              member={isSelf ? { ...member, micOn: controls.micOn } : member}
              onPress={joined ? () => setStageDid(did) : undefined}
              onLongPress={joined && !isSelf ? () => openMenu(did) : undefined}
              onToggleMic={joined ? (isSelf ? controls.toggleMic : mute) : undefined}
              highlighted={menuMember?.did === did}
            />
          </Boundary>
        );
      })}
    </MemberCard>
  );
}

const styles = StyleSheet.create({
  content: { gap: ConfMetrics.videoRowGap, paddingHorizontal: ConfMetrics.padH },
  tiles: { gap: ConfMetrics.videoRowGap },
  tileRow: { flexDirection: 'row', gap: ConfMetrics.videoColGap },
  tile: { flex: 1 },
});
