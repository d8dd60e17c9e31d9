declare module '*.wav' {
  /** In the browser its address. */
  const source: number | string;
  export default source;
}
