export { GroupCallScreen as default } from '@/components/call/group/group-call-screen';
