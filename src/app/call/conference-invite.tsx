export { ConferenceInviteScreen as default } from '@/components/call/conference/conference-invite-screen';
