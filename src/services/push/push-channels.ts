import { messageOf } from '@/lib/errors';
import { fcmChannel } from './fcm-channel';

/** A service that delivers pushes to this device. */
export type PushChannel = Pick<
  typeof fcmChannel,
  'id' | 'platform' | 'isAvailable' | 'register' | 'onTokenRefresh' | 'onMessage'
>;

/** The push services that the app can use, the preferred one first. */
const CHANNELS: readonly PushChannel[] = [fcmChannel];

/** The first service that works on this device, or null. */
export async function selectPushChannel(
  channels: readonly PushChannel[] = CHANNELS,
): Promise<PushChannel | null> {
  const verdicts: string[] = [];
  for (const channel of channels) {
    const isAvailable = await channel.isAvailable().catch((error) => {
      const { id } = channel;
      console.warn(`[push] 通道 ${id} 可用性探测抛错，按不可用处理:`, messageOf(error));
      return false;
    });
    verdicts.push(`${channel.id}=${isAvailable ? '可用' : '不可用'}`);
    if (!isAvailable) continue;
    console.log(`[push] 选中通道 ${channel.id}（判定：${verdicts.join(', ')}）`);
    return channel;
  }
  const told = verdicts.join(', ') || '无候选';
  console.warn(`[push] 无可用推送通道，本机降级为无推送（判定：${told}）`);
  return null;
}
