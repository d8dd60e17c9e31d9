// The app waits only 15 s for this encoder, and a busy machine takes longer to serve it to a test.
import '@mediabunny/aac-encoder';
import { router, Stack } from 'expo-router';
import { useEffect, useState } from 'react';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import AppLockScreen from '@/app/app-lock';
import GroupAnnouncementEditScreen from '@/app/group-announcement-edit';
import GroupNewScreen from '@/app/group-new';
import GroupNewMetaScreen from '@/app/group-new-meta';
import LoginWalletScreen from '@/app/login-wallet';
import ZkLoginScreen from '@/app/zklogin';
import { LockGate } from '@/components/app-lock/lock-gate';
import { useMediaSending } from '@/components/chat/hooks/use-media-sending';
import { useOpenConversation } from '@/components/chat/hooks/use-open-conversation';
import { VoiceRecorder } from '@/components/chat/voice-recorder';
import { AppText } from '@/components/ui/app-text';
import { createDeferred } from '@/lib/deferred';
import { NOBODY } from '@/lib/received-values';
import { showAlert } from '@/platform/alert';
import {
  appLockConfig,
  disableAppLock,
  hydrateAppLock,
  setAppLockBiometric,
  setAppLockPin,
  setAppLockTiming,
} from '@/services/app-lock/app-lock';
import { authenticateBiometric } from '@/services/app-lock/biometric-vault';
import { registerWithZkProof, setPendingZkRegister } from '@/services/identity';
import { pushBridge } from '@/services/push/push-bridge';
import { connect } from '@/services/wallet/wallet-connector';
import { addContact } from '@/state/contacts';
import { secureGet } from '@/state/persist';
import { newDid } from './new-did';
import { openRoutes } from './open-route';
import { addOwnGroup } from './own-group';
import { signIn } from './sign-in';

// Simulates a phone with face recognition.
vi.mock('@/services/app-lock/biometric-vault', async (original) => ({
  ...(await original<object>()),
  useSystemBiometrics: true,
  biometricAvailability: async () => 'available',
  preferredBioKind: async () => 'face',
  authenticateBiometric: vi.fn(async () => 'cancelled'),
}));

// Simulates a wallet that never answers.
vi.mock('@/services/wallet/wallet-connector', async (original) => ({
  ...(await original<object>()),
  isConnectedByLink: () => true,
  isInstalled: async () => true,
  connect: vi.fn(() => new Promise(() => {})),
}));

vi.mock('@/services/identity', async (original) => ({
  ...(await original<object>()),
  registerWithZkProof: vi.fn(),
}));

const PIN = '246810';
const WRONG = '000000';
const TOO_MANY = '尝试次数过多，请稍后再试';

beforeAll(() => signIn(newDid('a')));
beforeEach(async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  await hydrateAppLock(true);
});
afterEach(() => disableAppLock());

function Talk() {
  const chat = { id: 'c', did: NOBODY, unread: 0, muted: false, messages: [], hasMore: false };
  useOpenConversation(chat, () => {});
  return <AppText>Secret</AppText>;
}

function Note() {
  const options = { conversationId: 'c', showToast: () => {}, explainPermission: () => {} };
  const { record, recorder } = useMediaSending(options);
  return (
    <>
      <AppText onPress={record}>Speak</AppText>
      <VoiceRecorder {...recorder} />
    </>
  );
}

/** Mounts its pages a moment late, like the app, which first reads who is signed in. */
function Layout() {
  const [isReady, setReady] = useState(false);
  useEffect(() => setReady(true), []);
  if (!isReady) return null;
  return (
    <Stack
      screenOptions={{ headerShown: false }}
      layout={({ children }) => <LockGate>{children}</LockGate>}
    />
  );
}

const openApp = (address = '/') =>
  openRoutes(
    {
      './_layout.tsx': Layout,
      './index.tsx': () => <AppText>Chats</AppText>,
      './talk.tsx': Talk,
      './note.tsx': Note,
      './calls/_layout.tsx': () => <Stack screenOptions={{ headerShown: false }} />,
      './calls/all.tsx': () => <AppText>All calls</AppText>,
      './calls/[id].tsx': () => <AppText>One call</AppText>,
      './app-lock.tsx': AppLockScreen,
      './group-announcement-edit.tsx': GroupAnnouncementEditScreen,
      './group-new.tsx': GroupNewScreen,
      './group-new-meta.tsx': GroupNewMetaScreen,
      './login-wallet.tsx': LoginWalletScreen,
      './zklogin.tsx': ZkLoginScreen,
    },
    address,
  );

const type = (digits: string) => userEvent.keyboard(digits);

/** Simulates that the user switches to another browser tab, or comes back. */
function show(isShown: boolean): void {
  Object.defineProperty(document, 'hidden', { configurable: true, value: !isShown });
  document.dispatchEvent(new Event('visibilitychange'));
}

test('after a departure nothing of the app is there, and whatever is opened waits', async () => {
  const { getByText, getByRole } = await openApp();
  await setAppLockPin(PIN);
  const leave = () => {
    show(false);
    show(true);
  };
  leave();
  await expect.element(getByText('Chats')).toBeVisible();

  await setAppLockTiming('immediate');
  dispatchEvent(new Event('blur'));
  await expect.element(getByText('Chats')).toBeVisible();
  showAlert('Delete what is Secret?');
  leave();
  await expect.element(getByText('输入密码解锁')).toBeVisible();
  router.push('/talk');
  await expect.poll(() => location.pathname).toBe('/talk');
  expect(document.body.textContent).not.toMatch(/Chats|Secret/);

  await type(WRONG);
  await expect.element(getByText('密码错误')).toBeVisible();
  await type(`${PIN}9`);
  await getByRole('button', { name: 'OK' }).click();
  await expect.element(getByText('Secret')).toBeVisible();
  router.back();
  await expect.element(getByText('Secret')).not.toBeInTheDocument();
  await expect.element(getByText('Chats')).toBeVisible();
});

test('whoever unlocks is where they were', async () => {
  const { getByText } = await openApp();
  await setAppLockPin(PIN);
  await setAppLockTiming('immediate');
  router.push('/calls/7');
  await expect.element(getByText('One call')).toBeVisible();
  show(false);
  show(true);
  await expect.element(getByText('输入密码解锁')).toBeVisible();
  await type(PIN);
  await expect.element(getByText('One call')).toBeVisible();
  expect(location.pathname + location.search).toBe('/calls/7');
  router.back();
  await expect.element(getByText('Chats')).toBeVisible();
});

test('a page that is reloaded while locked is the same after unlocking', async () => {
  await setAppLockPin(PIN);
  await hydrateAppLock(true);
  const { getByText } = await openApp('/calls/7');
  await expect.element(getByText('输入密码解锁')).toBeVisible();
  await type(PIN);
  await expect.element(getByText('One call')).toBeVisible();
  expect(location.pathname + location.search).toBe('/calls/7');
});

test('the notifications of an open chat stay until one has unlocked', async () => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  const clear = vi.spyOn(pushBridge, 'onEnterConversation');
  const { getByText } = await openApp('/talk');
  await setAppLockPin(PIN);
  await expect.element(getByText('Secret')).toBeVisible();
  clear.mockClear();
  show(false);
  show(true);
  await expect.poll(() => clear.mock.calls).toHaveLength(1);

  await setAppLockTiming('immediate');
  show(false);
  show(true);
  await expect.element(getByText('输入密码解锁')).toBeVisible();
  expect(clear).toHaveBeenCalledOnce();
  await type(PIN);
  await expect.poll(() => clear.mock.calls).toHaveLength(2);
});

test('what is half written outlasts a glance at another app', async () => {
  const { getByText, getByRole } = await openApp();
  await setAppLockPin(PIN);
  await setAppLockTiming('immediate');
  router.push({ pathname: '/group-announcement-edit', params: { id: addOwnGroup('owner').id } });
  const field = getByRole('textbox', { name: '群公告' });
  await field.fill('We meet in');
  show(false);
  show(true);
  await expect.element(getByText('输入密码解锁')).toBeVisible();
  await type(PIN);
  await expect.element(field).toHaveValue('We meet in');
  // The address can change without the page being mounted again.
  router.setParams({ id: addOwnGroup('owner').id });
  await expect.element(field).toHaveValue('');
});

test('a group that is being made outlasts it too', async () => {
  addContact(newDid('b'));
  const { getByText, getByRole } = await openApp('/group-new');
  await setAppLockPin(PIN);
  await setAppLockTiming('immediate');
  const person = getByRole('checkbox');
  await person.click();
  await expect.element(person).toBeChecked();
  show(false);
  show(true);
  await expect.element(getByText('输入密码解锁')).toBeVisible();
  await type(PIN);
  await expect.element(person).toBeChecked();

  await getByRole('button', { name: '下一步' }).click();
  const name = getByRole('textbox', { name: '群名称' });
  await name.fill('Sunday hikes');
  show(false);
  show(true);
  await expect.element(getByText('输入密码解锁')).toBeVisible();
  await type(PIN);
  await expect.element(name).toHaveValue('Sunday hikes');
});

test('an identity that is being made outlasts it too', async () => {
  const made = createDeferred<Awaited<ReturnType<typeof registerWithZkProof>>>();
  vi.mocked(registerWithZkProof).mockReturnValueOnce(made.promise);
  const { getByText } = await openApp();
  await setAppLockPin(PIN);
  await setAppLockTiming('immediate');
  setPendingZkRegister({ material: Object({}), jwt: '', kind: 'google', iss: '' });
  router.push('/zklogin?method=google');
  await expect.poll(() => vi.mocked(registerWithZkProof).mock.calls).toHaveLength(1);
  const glanceElsewhere = async () => {
    show(false);
    show(true);
    await expect.element(getByText('输入密码解锁')).toBeVisible();
  };
  await glanceElsewhere();
  made.resolve(Object({ did: newDid('b') }));
  await type(PIN);
  await expect.element(getByText('身份创建成功')).toBeVisible();
  await glanceElsewhere();
  await type(PIN);
  await expect.element(getByText('身份创建成功')).toBeVisible();
});

test('what was said outlasts it too, and nothing more is recorded', async () => {
  const listen = vi
    .spyOn(navigator.mediaDevices, 'getUserMedia')
    .mockImplementation(async () => new AudioContext().createMediaStreamDestination().stream);
  const { getByText, getByRole } = await openApp('/note');
  await setAppLockPin(PIN);
  await setAppLockTiming('immediate');
  await getByText('Speak').click();
  await expect.element(getByRole('timer')).toHaveTextContent(/[1-9]/);
  listen.mockClear();
  show(false);
  show(true);
  await expect.element(getByText('输入密码解锁')).toBeVisible();
  await type(PIN);
  await expect.element(getByRole('button', { name: '试听录音' })).toBeVisible();
  await expect.element(getByRole('timer')).toHaveTextContent(/[1-9]/);
  await getByRole('button', { name: '删除录音' }).click();
  await expect.element(getByRole('timer')).not.toBeInTheDocument();
  expect(listen).not.toHaveBeenCalled();
});

test('whoever comes back from their wallet goes on there', async () => {
  const { getByText } = await openApp();
  await setAppLockPin(PIN);
  await setAppLockTiming('immediate');
  router.push('/login-wallet?wallet=metamask');
  await expect.poll(() => vi.mocked(connect).mock.calls).toHaveLength(1);
  show(false);
  show(true);
  await expect.element(getByText('仅连接你信任的网站。')).toBeVisible();
  expect(connect).toHaveBeenCalledOnce();
  show(false);
  show(true);
  await expect.element(getByText('输入密码解锁')).toBeVisible();
});

test('after five wrong PINs the right one has to wait, also when the app is started anew', async () => {
  await setAppLockPin(PIN);
  await hydrateAppLock(true);
  const { getByText, getByRole, unmount } = await openApp();
  for (let attempt = 1; attempt <= 5; attempt++) {
    await type(WRONG);
    await expect.element(getByText(attempt < 5 ? '密码错误' : TOO_MANY)).toBeVisible();
  }
  // The failed attempts count at once, but are stored a moment later.
  await expect.poll(() => secureGet('applock.v1')).toContain('"fails":5');
  await unmount();

  await hydrateAppLock(true);
  await openApp();
  await expect.element(getByRole('button', { name: '1' })).toBeDisabled();
  await type(PIN);
  await expect.element(getByText(TOO_MANY)).toBeVisible();
});

test('a face opens the app, and is asked for by itself once the app is in front', async () => {
  await setAppLockPin(PIN);
  await setAppLockBiometric(true, '', '');
  await hydrateAppLock(true);
  show(false);
  const { getByText, getByRole } = await openApp();
  await expect.element(getByText('输入密码解锁')).toBeVisible();
  expect(authenticateBiometric).not.toHaveBeenCalled();
  show(true);
  await expect.poll(() => vi.mocked(authenticateBiometric).mock.calls).toHaveLength(1);
  await expect.element(getByText('输入密码解锁')).toBeVisible();

  vi.mocked(authenticateBiometric).mockResolvedValueOnce('ok');
  await getByRole('button', { name: '使用生物识别解锁' }).click();
  await expect.element(getByText('Chats')).toBeVisible();
});

test('the settings take a new PIN twice, and ask for it before they change anything', async () => {
  const { getByText, getByRole } = await openApp('/app-lock');
  const lock = getByRole('switch', { name: '应用锁' });
  await expect.element(getByText('开启应用锁后可设置')).toBeVisible();

  await lock.click();
  await type(PIN);
  await type(WRONG);
  await expect.element(getByText('两次输入的密码不一致')).toBeVisible();
  await type(PIN + PIN);
  await expect.element(getByText('已设置')).toBeVisible();
  await expect.element(lock).toBeChecked();

  await getByText('自动锁定').click();
  await getByRole('radio', { name: '5 分钟后' }).click();
  await expect.poll(() => appLockConfig().timing).toBe('m5');
  await getByRole('switch', { name: '生物锁' }).click();
  await expect.poll(() => appLockConfig().biometric).toBe(true);

  await getByText('修改应用锁密码').click();
  await type(PIN);
  await expect.element(getByText('修改密码')).toBeVisible();
  await type('111111111111');
  await expect.element(getByText('修改密码')).not.toBeInTheDocument();

  await lock.click();
  await type(PIN);
  await expect.element(getByText('密码错误')).toBeVisible();
  await type('111111');
  await expect.poll(() => appLockConfig()).toMatchObject({ enabled: false, biometric: false });
  await expect.element(getByText('Chats')).toBeVisible();
});
