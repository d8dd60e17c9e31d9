/** For a build that sends its console elsewhere too. The app log holds it already. */
export function installConsoleMirror(): void {}
