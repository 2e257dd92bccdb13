import { basename, extname } from "node:path";
import type { BrowserPreviewTheme } from "@riziro/shared/messages";
import type { FileGrants } from "../grants";

export interface FileAppearance extends BrowserPreviewTheme {
  /** The person lets the page reach the web. */
  isOnline?: boolean;
}

/** Where a browser shows a local file: a web page as it is, any other file in our viewer. Only web pages can be online. */
export async function fileAddressOf(
  grants: FileGrants,
  path: string,
  { mode, tokens, isOnline }: FileAppearance,
  readViewer: () => Promise<string>,
): Promise<string> {
  if (/\.html?$/i.test(extname(path))) {
    return isOnline ? grants.grantOnlinePage(path) : (await grants.grantSite(path)).url;
  }
  const viewer = await grants.grantPage({ page: await readViewer(), document: path });
  const query = new URLSearchParams({
    src: new URL("document", viewer).href,
    name: basename(path),
    theme: mode,
    ...(tokens && { tokens: JSON.stringify(tokens) }),
  });
  return `${viewer}?${query}`;
}

/** What the file is called that such an address shows. */
export function fileNameAt({ searchParams, pathname }: URL): string {
  const place = pathname.slice(pathname.lastIndexOf("/") + 1);
  try {
    return searchParams.get("name") ?? decodeURIComponent(place);
  } catch {
    return place; // a page has changed its own address
  }
}
