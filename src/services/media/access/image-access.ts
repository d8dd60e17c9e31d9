import { appCore } from '@/core/app-core';
import { messageStateOf } from '@/core/create-app-core';
import { identityContext } from '@/state/identity-context';
import { createImageAccess } from './create-image-access';
import { resolveImage } from './image-transfer';

const access = createImageAccess({ identity: identityContext, resolveImage });

messageStateOf(appCore).bindCommands(access);

export const { resolveImageUri, invalidateImage } = access;
