import { C, FontFamily, R, S, T } from '@/theme/tokens';
import type * as Phones from './alert';

const STYLE = `
  dialog.alert { width: min(300px, 80vw); padding: 0; border: 0; border-radius: ${R.xl}px;
    overflow: hidden; text-align: center; background: ${C.white}; color: ${C.ink};
    font: ${T.body.fontSize}px/${T.body.lineHeight}px ${FontFamily.regular}; }
  dialog.alert::backdrop { background: rgba(0, 0, 0, 0.4); }
  dialog.alert h2 { margin: ${S.xl}px ${S.xl}px ${S.sm}px; overflow-wrap: anywhere;
    font: ${T.itemTitle.fontSize}px/${T.itemTitle.lineHeight}px ${FontFamily.medium}; }
  dialog.alert p { margin: 0 ${S.xl}px; color: ${C.textSecondary}; white-space: pre-line;
    overflow-wrap: anywhere; }
  dialog.alert :is(h2, p) { unicode-bidi: plaintext; }
  dialog.alert div { display: flex; flex-wrap: wrap; margin-top: ${S.xl}px;
    border-top: 1px solid ${C.divider}; }
  dialog.alert button { flex: 1 0 50%; min-height: 48px; padding: ${S.sm}px; border: 0;
    background: none; color: ${C.brandFrom}; font: inherit; cursor: pointer; }
  dialog.alert button:focus-visible { outline: 2px solid ${C.brandFrom}; outline-offset: -2px; }
`;

/**
 * Dialogs that wait for an answer, oldest first, each with the button that the browser's Back
 * button presses. `hideAlerts` takes them off the page for a while.
 */
const unanswered = new Map<HTMLDialogElement, HTMLButtonElement | undefined>();
let areHidden = false;

const OK: Phones.AlertButton = { label: 'OK' };

export const showAlert: typeof Phones.showAlert = (title, message, buttons = []) => {
  const dialog = document.createElement('dialog');
  dialog.className = 'alert';
  dialog.role = 'alertdialog';
  dialog.ariaLabel = title;
  // The escape key and the phone's back gesture must not close the dialog. Browsers without
  // `closedby` need the handler for "cancel".
  dialog.setAttribute('closedby', 'none');
  dialog.oncancel = (event) => event.preventDefault();

  const row = element('div');
  let back: HTMLButtonElement | undefined;
  for (const { label, onPress, leadsBack } of buttons.length > 0 ? buttons : [OK]) {
    const button = element('button', label);
    button.onclick = () => {
      unanswered.delete(dialog);
      // Closing the dialog returns the focus to where it was. Removing the element alone doesn't.
      dialog.close();
      dialog.remove();
      onPress?.();
    };
    row.append(button);
    if (leadsBack || buttons.length < 2) back = button;
  }
  dialog.append(element('style', STYLE), element('h2', title));
  if (message) dialog.append(element('p', message));
  dialog.append(row);
  unanswered.set(dialog, back);
  if (!areHidden) open(dialog);
};

export const hideAlerts: typeof Phones.hideAlerts = () => {
  areHidden = true;
  for (const dialog of unanswered.keys()) {
    dialog.close();
    dialog.remove();
  }
  return () => {
    areHidden = false;
    for (const dialog of unanswered.keys()) open(dialog);
  };
};

/** Presses the button of the newest dialog that leads back, if it has one. */
export const goBackInAlert = (): void => [...unanswered.values()].at(-1)?.click();

function open(dialog: HTMLDialogElement): void {
  document.body.append(dialog);
  dialog.showModal();
}

function element<Name extends keyof HTMLElementTagNameMap>(name: Name, text = '') {
  const made = document.createElement(name);
  made.textContent = text;
  return made;
}
