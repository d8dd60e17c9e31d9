import { keyboard } from '@/platform/input/keyboard';

/**
 * How long to wait until the keyboard reports that it has closed. Then it counts as closed anyway.
 */
const LONGEST_HIDE_MS = 1000;

/**
 * Closes the preview only once its panel has slid out and the keyboard is closed. Otherwise the
 * page behind it would jump.
 */
export function createPreviewDismiss(
  onComplete: () => void,
  isKeyboardShown: boolean,
  port: Pick<typeof keyboard, 'isVisible' | 'on'> = keyboard,
) {
  let isPanelGone = false;
  let isKeyboardGone = !isKeyboardShown && !port.isVisible();
  let isOver = false;
  const unsubscribe = isKeyboardGone ? undefined : port.on('didHide', keyboardGone);
  const timer = isKeyboardGone ? undefined : setTimeout(giveUp, LONGEST_HIDE_MS);

  function giveUp(): void {
    console.warn('file-preview keyboard exit timed out', { code: 'PREVIEW_IME_HIDE_TIMEOUT' });
    keyboardGone();
  }

  function keyboardGone(): void {
    isKeyboardGone = true;
    release();
    completeIfGone();
  }

  function completeIfGone(): void {
    if (isOver || !isPanelGone || !isKeyboardGone) return;
    isOver = true;
    onComplete();
  }

  function release(): void {
    unsubscribe?.();
    clearTimeout(timer);
  }

  return {
    panelHidden(): void {
      isPanelGone = true;
      completeIfGone();
    },
    /**
     * Stops waiting for the panel to slide out and the keyboard to close, so that `onComplete` no
     * longer closes the preview.
     */
    dispose(): void {
      isOver = true;
      release();
    },
  };
}
