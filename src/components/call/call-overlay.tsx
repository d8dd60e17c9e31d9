/** Shows a running call above every page. There are none yet. */
export const CallOverlay = () => null;
