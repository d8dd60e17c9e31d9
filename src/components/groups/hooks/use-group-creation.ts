import { router, useNavigation } from 'expo-router';
import { CommonActions } from 'expo-router/react-navigation';
import { useState } from 'react';
import { useIsOpen } from '@/hooks/use-is-open';
import { useT } from '@/i18n/i18n';
import { messageOf } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { useFrontScreen } from '@/navigation/front-screen';
import { showAlert } from '@/platform/alert';
import { keepPageFor } from '@/platform/keep-page';
import type { GroupForm } from '@/services/groups/create-group-form';
import { submitGroupForm } from '@/services/groups/group-form';

/**
 * If the group is created, the page "正在创建群聊..." is shown for at least this time. Otherwise it would
 * only flash.
 */
const SHOWN_MS = 1000;

/**
 * Creates a group and opens it. The app lock may remove the page meanwhile. The group still opens
 * then, because otherwise the user would find only the form after unlocking.
 */
export function useGroupCreation(onAvatarFailure: () => void) {
  const [phase, setPhase] = useState<'form' | 'creating' | 'failed'>('form');
  const { whenInFront } = useFrontScreen();
  const navigation = useNavigation();
  const isOpen = useIsOpen();
  const t = useT();

  /**
   * Removes the page on which the members were picked. If users went back to it, they could create
   * the same group twice, and browsers can't reliably block their Back button.
   */
  function dropMemberSelection(): void {
    navigation.dispatch((state) => {
      const routes = state.routes.filter(({ name }) => name !== 'group-new');
      return CommonActions.reset({ ...state, routes, index: routes.length - 1 });
    });
  }

  return {
    phase,

    async create(form: GroupForm): Promise<void> {
      setPhase('creating');
      dropMemberSelection();
      try {
        const creation = submitGroupForm(form, onAvatarFailure);
        keepPageFor(creation);
        const [conversation] = await Promise.all([creation, pause(SHOWN_MS)]);
        if (navigation.isFocused()) open(conversation);
        else whenInFront(() => open(conversation));
      } catch (error) {
        console.warn('[group-new] 建群失败:', messageOf(error));
        if (isOpen()) setPhase('failed');
        else showAlert(t('群聊创建失败'), form.name, [{ label: t('好') }]);
      }
    },
  };
}

/**
 * Opens the group directly above the home tabs, so that Back never leads to the form, even if the
 * form was opened by its address.
 */
function open(id: string): void {
  if (router.canDismiss()) router.dismissAll();
  router.dismissTo('/');
  router.push({ pathname: '/group/[id]', params: { id } });
}
