declare module '*.wav' {
  /** In browsers this is the sound's address. */
  const source: number | string;
  export default source;
}
