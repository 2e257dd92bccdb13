/** As the web names what a file holds, by the ending of its name. The list of all types loads when it is first needed. */
export async function contentTypeOf(name: string): Promise<string> {
  const { default: types } = await import("mime-types");
  return types.contentType(name) || "application/octet-stream";
}
