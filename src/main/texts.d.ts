/** Texts that ship within the program. */
declare module "*.md?raw" {
  const text: string;
  export default text;
}
declare module "*.html?raw" {
  const text: string;
  export default text;
}
