export { WakuCheck as default } from '@/components/diagnostics/relay-check-screen';
