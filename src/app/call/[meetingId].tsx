export { CallScreen as default } from '@/components/call/call-screen';
