/** The text of a file that this page may load, in the encoding that it has; `text()` takes everything for UTF-8. */
export async function fetchText(address: string): Promise<string | undefined> {
  const response = await fetch(`${address}?text`);
  if (!response.ok) return undefined;
  const [, encoding] = /charset=([\w-]+)/.exec(response.headers.get("content-type") ?? "") ?? [];
  return new TextDecoder(encoding).decode(await response.arrayBuffer());
}
