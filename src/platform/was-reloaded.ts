/** Whether the page was reloaded rather than closed and opened again. Always `false` on phones. */
export const wasReloaded: boolean = false;
