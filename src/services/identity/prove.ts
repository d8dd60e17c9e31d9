export { prove } from './prover-client';
