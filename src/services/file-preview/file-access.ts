import { appCore } from '@/core/app-core';
import { messageStateOf } from '@/core/create-app-core';
import * as shareSheet from '@/platform/share-sheet';
import { withSystemUI } from '@/services/app-lock/system-ui';
import { identityContext } from '@/state/identity-context';
import { createFileAccess } from './create-file-access';
import { receiveFile } from './file-transfer';

const access = createFileAccess({
  identity: identityContext,
  receiveFile,
  sharing: {
    canShareFiles: shareSheet.canShareFiles,
    // The share sheet is a system screen, so the app must not lock behind it.
    shareFile: (uri, options) => withSystemUI(() => shareSheet.shareFile(uri, options)),
  },
});

messageStateOf(appCore).bindCommands(access);

export const { resolveFileUri, shareFile } = access;
