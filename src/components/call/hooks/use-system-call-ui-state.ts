import { useSyncExternalStore } from 'react';
import {
  subscribeSystemCallUiState,
  systemCallUiState,
} from '@/services/call/system/system-call-reconciler';
import type { SystemCallUiState } from '@/services/call/system/system-call-status';

export const useSystemCallUiState = (): SystemCallUiState =>
  useSyncExternalStore(subscribeSystemCallUiState, systemCallUiState);
