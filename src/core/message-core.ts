// The ports of the message domain must be there before the first use.
import './message-wiring';

export * from '@/diagnostics/sync-timing';
