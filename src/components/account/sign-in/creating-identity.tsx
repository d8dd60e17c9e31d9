import { StateIllustration } from '@/components/ui/state-illustration';
import { useT } from '@/i18n/i18n';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';

/** Shown while an identity is being created, which takes a while. */
export function CreatingIdentity() {
  const t = useT();
  return (
    <StateIllustration
      source={STATE_ILLUSTRATION.identityCreating}
      artHeight={300}
      title={`${t('身份创建中')}...`}
      animateTitleDots
      sub="约 5–15 秒"
      style={{ flex: 1, justifyContent: 'center' }}
    />
  );
}
