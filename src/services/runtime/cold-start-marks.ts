export { markColdStart, markHydrateOffset } from '@/diagnostics/cold-start';
