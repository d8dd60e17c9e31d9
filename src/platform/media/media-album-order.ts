import { requireOptionalNativeModule } from 'expo';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';

export interface NativeAlbumOrder {
  /** Album ids in the order of the phone's own gallery app. */
  ordered: string[];
  /** Ids of albums that the gallery app hides. */
  excluded: string[];
}

interface AlbumOrderModule {
  getAlbumOrder(): Promise<string[] | NativeAlbumOrder>;
}

/**
 * Would return the order of the albums in the phone's gallery app. Still always `null`, because the
 * app has no native code that reads it.
 */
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

/** The system whose gallery app determines how pictures and albums are ordered. */
export const mediaAlbumPlatform: 'android' | 'ios' = Platform.OS === 'ios' ? 'ios' : 'android';
