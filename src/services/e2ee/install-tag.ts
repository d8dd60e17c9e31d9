import { getInstallDeviceId } from '@/state/persist';
import { createInstallTag } from './create-install-tag';

export const { installTagB64 } = createInstallTag({ getInstallDeviceId });
