interface Props {
  /** The picture below stays visible. */
  allowPreview: boolean;
  /** Of the transfer, from 0 to 1. */
  progress?: number;
  failed: boolean;
  onRetry: () => void;
}

/** Nothing to show yet: media can't be sent so far. */
export const MediaTransferOverlay = (_props: Props) => null;
