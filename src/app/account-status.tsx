import { router } from 'expo-router';
import { AccountIcon } from '@/components/account/account-icon';
import { QUESTIONS } from '@/components/account/sign-in/confirm-new-identity';
import { IdentityExists } from '@/components/account/sign-in/identity-exists';
import { WalletIcon } from '@/components/account/wallet/wallet-icon';
import { AuthScreen, Screen } from '@/components/ui/screen';
import { useRouteParams } from '@/hooks/use-route-params';
import { goBack } from '@/navigation/go-back';
import { C } from '@/theme/tokens';

const MESSAGES = {
  wallet: { none: '该地址尚未创建身份', cooldown: '该地址已注销' },
  apple: { none: '该 Apple 账号尚未创建身份', cooldown: '该 Apple 账号已注销' },
  google: { none: '该 Google 账号尚未创建身份', cooldown: '该 Google 账号已注销' },
};

const SUBTITLES = {
  none: undefined,
  cooldown: '等待 24 小时才能再次创建',
  unregistered: QUESTIONS.unregistered.text,
  missing: QUESTIONS.missing.text,
};

const isStatus = (kind = ''): kind is keyof typeof SUBTITLES => Object.hasOwn(SUBTITLES, kind);

/** Shown after a sign-in for which there is no identity to recover. */
export default function AccountStatusScreen() {
  const { kind, method: from, wallet = '' } = useRouteParams<'kind' | 'method' | 'wallet'>();
  const method = from === 'wallet' || from === 'apple' ? from : 'google';
  const status = isStatus(kind) ? kind : 'none';
  const isRevoked = status === 'cooldown';

  function create() {
    if (method === 'wallet') router.replace({ pathname: '/register-wallet', params: { wallet } });
    // Without `add`, the next screen would send the user home if another identity is signed in.
    else router.replace({ pathname: '/register', params: { add: '1', autostart: method } });
  }

  return (
    <AuthScreen>
      <Screen title="创建身份">
        <IdentityExists
          icon={
            method === 'wallet' ? (
              <WalletIcon id={wallet} size={64} />
            ) : (
              <AccountIcon method={method} size={64} color={C.textSlate} />
            )
          }
          message={
            status === 'unregistered' || status === 'missing'
              ? QUESTIONS[status].title
              : MESSAGES[method][status]
          }
          subtitle={SUBTITLES[status]}
          cta={isRevoked ? '返回' : '创建身份'}
          onLogin={isRevoked ? goBack : create}
        />
      </Screen>
    </AuthScreen>
  );
}
