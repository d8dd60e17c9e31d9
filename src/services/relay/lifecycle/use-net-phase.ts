import { useSyncExternalStore } from 'react';
import { getNetPhase, subscribeNetPhase } from './net-phase';

export const useNetPhase = () => useSyncExternalStore(subscribeNetPhase, getNetPhase);
