export { ConferenceScreen as default } from '@/components/call/conference/conference-screen';
