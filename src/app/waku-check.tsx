export { RelayCheckScreen as default } from '@/components/diagnostics/relay-check-screen';
