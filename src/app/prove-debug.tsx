export { ProverCheckScreen as default } from '@/components/diagnostics/prover-check-screen';
