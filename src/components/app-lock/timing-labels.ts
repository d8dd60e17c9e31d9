import type { LockTiming } from '@/services/app-lock/lock-policy';

export const LOCK_TIMING_LABEL: Record<LockTiming, string> = {
  immediate: '立即锁定',
  m1: '1 分钟后',
  m5: '5 分钟后',
  m30: '30 分钟后',
  h1: '1 小时后',
};

export const LOCK_TIMING_ORDER: readonly LockTiming[] = ['immediate', 'm1', 'm5', 'm30', 'h1'];
