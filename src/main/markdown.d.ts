/** A text that ships within the program. */
declare module "*.md?raw" {
  const text: string;
  export default text;
}
