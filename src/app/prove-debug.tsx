export { ProveDebugScreen as default } from '@/components/diagnostics/prover-check-screen';
