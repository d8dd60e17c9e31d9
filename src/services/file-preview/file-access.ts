import type { MessageCommands } from '@/core/message-commands';

export declare const resolveFileUri: MessageCommands['resolveFileUri'];
export declare const shareFile: MessageCommands['shareFile'];
