/** Tells of a newer version of the app. Nothing looks for one yet. */
export const UpdateDialogHost = () => null;
