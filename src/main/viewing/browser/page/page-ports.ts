import type { WebPage } from "@riziro/desktop";

/** What pages need of the rest of the program. It is the same for all of them. */
export interface PagePorts {
  /** An empty page with the logins of a profile. */
  openPage(profile: string): Promise<WebPage>;
  /** Before the page goes anywhere. */
  guardPage(page: WebPage): Promise<unknown>;
  /** The address as it may be opened; refuses all others. */
  checkAddress(text: string): Promise<string>;
  /** Before the page goes to an address for the person or an agent. */
  sends(page: WebPage, address: string): void;
  /** Why the page could not be loaded, when we have refused it ourselves. */
  whyRefused(address: string): string | undefined;
  /** What the person's own file is called that the address shows. */
  localFileAt(address: string): string | undefined;
  /** What local pages under the address do not get. */
  refusedTo(address: string): "web" | "files" | null;
  visited(page: { url: string; title: string }): void;
  /** The script that works inside pages. */
  readVisitor(): Promise<string>;
}
