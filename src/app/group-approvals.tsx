import { FlatList, StyleSheet, View } from 'react-native';
import { requireGroupMembership } from '@/components/groups/group-membership-gate';
import { useJoinApplications } from '@/components/groups/hooks/use-join-applications';
import { JoinRequestCard } from '@/components/groups/manage/join-request-card';
import { BoundedCell } from '@/components/ui/boundary';
import { Screen } from '@/components/ui/screen';
import { CentredSpinner } from '@/components/ui/spinner';
import { StateIllustration } from '@/components/ui/state-illustration';
import { TextButton } from '@/components/ui/text-button';
import { Toast } from '@/components/ui/toast';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useToast } from '@/hooks/use-toast';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { S } from '@/theme/tokens';

/** The requests to join a group, which its owner can accept or decline. */
function GroupApprovalsScreen() {
  const { groupId = '' } = useRouteConversation() ?? {};
  const [toast, showToast] = useToast();
  const { applications, isBusy, decide, retry } = useJoinApplications(groupId, showToast);
  return (
    <>
      <Screen title="加入请求">
        {applications && (
          <FlatList
            data={applications}
            // The index is part of the key in case the server lists a person twice.
            keyExtractor={({ applicantDid }, index) => `${applicantDid} ${index}`}
            CellRendererComponent={BoundedCell}
            renderItem={({ item }) => (
              <JoinRequestCard
                application={item}
                isBusy={isBusy}
                onDecide={(approve) => decide(item.applicantDid, approve)}
              />
            )}
            ListEmptyComponent={
              <StateIllustration
                source={STATE_ILLUSTRATION.joinRequestsEmpty}
                size={260}
                gap={4}
                resizeMode="cover"
                title="没有入群请求"
                style={styles.empty}
              />
            }
            contentContainerStyle={styles.list}
          />
        )}
        {!applications && !retry && <CentredSpinner />}
        {retry && (
          <View style={styles.retry}>
            <TextButton label="加载失败 · 重试" onPress={retry} />
          </View>
        )}
      </Screen>
      <Toast {...toast} />
    </>
  );
}

export default requireGroupMembership(GroupApprovalsScreen, 'id');

const styles = StyleSheet.create({
  list: { gap: S.sm, padding: S.lg },
  empty: { marginTop: S.xxl },
  retry: { alignItems: 'center', padding: S.xl },
});
