/** Shows the invitation to a group. There are none yet. */
export const GroupJoinPreviewHost = () => null;
