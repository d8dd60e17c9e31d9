import { requireOptionalNativeModule } from 'expo';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';

export interface NativeAlbumOrder {
  /** Album ids as the phone's gallery orders them. */
  ordered: string[];
  /** Those that it hides. */
  excluded: string[];
}

interface AlbumOrderModule {
  getAlbumOrder(): Promise<string[] | NativeAlbumOrder>;
}

/** `null` where there is no such order. Never fails. */
export async function getNativeAlbumOrder(): Promise<NativeAlbumOrder | null> {
  try {
    const module = requireOptionalNativeModule<AlbumOrderModule>('MediaAlbumOrder');
    const order = module && (await module.getAlbumOrder());
    return Array.isArray(order) ? { ordered: order, excluded: [] } : order;
  } catch (error) {
    logFailure('[album] 读取系统相册顺序失败')(error);
    return null;
  }
}

/** Whose gallery the albums follow. The browser follows Android's. */
export const mediaAlbumPlatform: 'android' | 'ios' = Platform.OS === 'ios' ? 'ios' : 'android';
