export { DevLiveKitScreen as default } from '@/components/call/dev/dev-livekit-screen';
