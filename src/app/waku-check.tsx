export { WakuCheck as default } from '@/components/diagnostics/waku-check';
