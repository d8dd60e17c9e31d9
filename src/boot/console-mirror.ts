/**
 * Does nothing. A build that also sends its console elsewhere can replace it. The app's log
 * contains the console already.
 */
export function installConsoleMirror(): void {}
