export { ProveDebugScreen as default } from '@/components/diagnostics/prove-debug-screen';
