import type { CallNetworkHealth } from '@/services/call-media/network-health';

/**
 * What the call screen says about a bad connection. The text is Chinese and is translated where it
 * is shown.
 */
export function callNetworkText(
  isReconnecting: boolean,
  { selfWeak, peerWeak }: CallNetworkHealth,
): string | undefined {
  if (isReconnecting) return '正在重连…';
  if (selfWeak) return '网络信号弱';
  return peerWeak ? '对方网络信号弱' : undefined;
}
