/** The address of a font file, which tests load because they measure texts. */
declare module '*.ttf?url' {
  const address: string;
  export default address;
}
