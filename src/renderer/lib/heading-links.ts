import { gently } from "./reduced-motion";

/** What is written as one: a message, a file or a note. */
const DOCUMENT = "article, .ProseMirror, [data-message-id]";

/** Every program writes the signs between two words in another way. */
const lettersIn = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{M}\p{N}]/gu, "");

function decoded(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

/** The heading that a link such as "#安装-步骤" means, or "#安装-步骤-1" when it is the second of that name. */
export function headingMeant(address: string, link: Element): Element | undefined {
  const name = decoded(address.slice(1));
  const headings = [...(link.closest(DOCUMENT)?.querySelectorAll("h1, h2, h3, h4, h5, h6") ?? [])];
  const named = (wanted: string) =>
    headings.filter(({ textContent }) => lettersIn(wanted) !== "" && lettersIn(textContent) === lettersIn(wanted));
  const [, first = "", count] = /^(.+)-(\d+)$/.exec(name) ?? [];
  return named(name)[0] ?? named(first)[Number(count)];
}

export const goToHeading = (address: string, link: Element): void =>
  headingMeant(address, link)?.scrollIntoView({ block: "start", behavior: gently() });
