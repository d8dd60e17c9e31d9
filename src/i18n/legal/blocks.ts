/** A piece of text, either plain or bold (`b`). */
export type LegalRun = string | { b: string };

/** A heading, a paragraph, or one item of a list. */
export type LegalBlock = { k: 'h'; t: string } | { k: 'p' | 'li'; s: readonly LegalRun[] };

export interface LegalDoc {
  title: string;
  blocks: readonly LegalBlock[];
}

export interface LegalTexts {
  /** The user agreement. */
  terms: LegalDoc;
  privacy: LegalDoc;
}

export const h = (t: string): LegalBlock => ({ k: 'h', t });
export const p = (...s: LegalRun[]): LegalBlock => ({ k: 'p', s });
export const li = (...s: LegalRun[]): LegalBlock => ({ k: 'li', s });
export const b = (text: string): LegalRun => ({ b: text });
