import { appCore } from '@/core/app-core';
import { messageStateOf } from '@/core/create-app-core';
import * as shareSheet from '@/platform/share-sheet';
import { withSystemUI } from '@/services/app-lock/system-ui';
import { resolveLocalVideo } from '@/services/media/local-video';
import { identityContext } from '@/state/identity-context';
import { createFileAccess } from './create-file-access';
import { receiveFile } from './file-transfer';

const access = createFileAccess({
  identity: identityContext,
  resolveLocalVideo,
  receiveFile,
  sharing: {
    canShareFiles: shareSheet.canShareFiles,
    // The app doesn't lock behind its own sheet.
    shareFile: (uri, options) => withSystemUI(() => shareSheet.shareFile(uri, options)),
  },
});

messageStateOf(appCore).bindCommands(access);

export const { resolveFileUri, shareFile } = access;
