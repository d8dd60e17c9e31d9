import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { showFailure } from '@/components/account/show-failure';
import { ReauthCancelled, type ReauthCredential, useReauth } from '@/components/account/use-reauth';
import { hasCode, logFailure } from '@/lib/errors';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import { fetchPasswordHint, rekeyBackup } from '@/services/identity';
import type { BackupPasswordChange } from '@/services/identity/identity-security';
import { useAuth } from '@/state/chats';
import { hydrateTwoFactor, setTwoFactorEnabled, useTwoFactorEnabled } from '@/state/two-factor';

export type TwoFactorMode = 'set' | 'manage' | 'change' | 'off';

export const HINT_MAX = 40;

/**
 * The phone notes whether the identity has a two-step password. If the note can't be saved, that is
 * only logged, because the next sign-in finds it out again.
 */
const notKept = logFailure('[two-factor] 保存两步验证标记失败:');

const EMPTY = { current: '', password: '', confirmation: '', hint: '' };

type Entry = typeof EMPTY;

/** A password may contain only characters that every keyboard types alike. */
export const isTwoFactorPassword = (text: string): boolean => /^[A-Za-z0-9]{6,32}$/.test(text);

/** Sets, changes or removes the two-step password of the signed-in identity. */
export function useTwoFactorChange() {
  const auth = useAuth();
  const { did } = auth;
  const isEnabled = useTwoFactorEnabled();
  const [chosen, choose] = useState<TwoFactorMode>();
  const mode = chosen ?? (isEnabled ? 'manage' : 'set');
  const [phase, setPhase] = useState<'form' | 'working' | 'done'>('form');
  const [entry, setEntry] = useState(EMPTY);
  const [isCurrentWrong, setCurrentWrong] = useState(false);
  const [notice, setNotice] = useState('');
  const { reauthenticate, forget } = useKeptReauth();
  const { whenInFront } = useFrontScreen();

  useEffect(() => {
    if (did) hydrateTwoFactor(did).catch(notKept);
  }, [did]);

  const canSubmit = phase === 'form' && !!did && isComplete(mode, entry);

  function switchTo(next: TwoFactorMode): void {
    setEntry(EMPTY);
    setCurrentWrong(false);
    setNotice('');
    choose(next);
  }

  function explain(error: unknown): void {
    if (error instanceof ReauthCancelled) return;
    if (!hasCode(error, 'ERR_WRONG_PASSWORD')) {
      // The next attempt asks the user to sign in again, because they may have chosen the wrong
      // Google or Apple account.
      forget();
      showFailure('操作失败', error);
    } else if (mode === 'set') askForCurrent();
    else setCurrentWrong(true);
  }

  /**
   * Asks for the current password, because another device has set one that this device didn't know
   * of.
   */
  function askForCurrent(): void {
    setTwoFactorEnabled(did, true).catch(notKept);
    setEntry({ ...entry, current: '' });
    setNotice('该账号已开启两步验证，请输入当前密码后修改。');
    choose('change');
  }

  return {
    mode,
    phase,
    entry,
    notice,
    isCurrentWrong,
    canSubmit,
    switchTo,
    leave,

    type(part: Partial<Entry>): void {
      setEntry({ ...entry, ...part });
      if (part.current !== undefined) setCurrentWrong(false);
    },

    async submit(): Promise<void> {
      if (!canSubmit) return;
      // Keeps the mode "set" after the password has been set. Otherwise it would become "manage" as
      // soon as `isEnabled` changes, and the page that confirms the change would have no title.
      choose(mode);
      setCurrentWrong(false);
      setPhase('working');
      try {
        await rekeyBackup(await reauthenticate(), did, changeOf(mode, entry));
        await setTwoFactorEnabled(did, mode !== 'off').catch(notKept);
        if (mode === 'off') whenInFront(leave);
        else setPhase('done');
      } catch (error) {
        setPhase('form');
        explain(error);
      }
    },

    back: () =>
      isEnabled && (mode === 'change' || mode === 'off') ? switchTo('manage') : goBack(),
    fetchHint: async () => fetchPasswordHint(await reauthenticate()),
  };
}

/** Goes back to the privacy page. Signing in for the change may have left pages on top of it. */
const leave = (): void => router.dismissTo('/privacy');

/**
 * Keeps a sign-in with Google or Apple until the user leaves the screen. A wallet has to sign each
 * time.
 */
function useKeptReauth() {
  const auth = useAuth();
  const { acquire } = useReauth();
  const [kept, keep] = useState<ReauthCredential>();

  return {
    async reauthenticate(): Promise<ReauthCredential> {
      const credential = kept ?? (await acquire(auth));
      if (credential.kind === 'oidc') keep(credential);
      return credential;
    },
    forget: () => keep(undefined),
  };
}

function isComplete(mode: TwoFactorMode, entry: Entry): boolean {
  const { current, password, confirmation, hint } = entry;
  if (mode !== 'set' && current === '') return false;
  if (mode === 'off') return true;
  return isTwoFactorPassword(password) && confirmation === password && hint.trim() !== '';
}

const changeOf = (mode: TwoFactorMode, entry: Entry): BackupPasswordChange =>
  mode === 'off'
    ? { oldPassword: entry.current, newPassword: null }
    : {
        oldPassword: mode === 'set' ? '' : entry.current,
        newPassword: entry.password,
        hint: entry.hint.trim(),
      };
