export { CallInviteScreen as default } from '@/components/call/group/call-invite-screen';
