import { lazyCallScreen } from '@/components/call/lazy-call-screen';

export default lazyCallScreen(async () => {
  const screen = await import('@/components/call/conference/conference-invite-screen');
  return screen.ConferenceInviteScreen;
});
