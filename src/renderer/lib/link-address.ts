/** Where an address leads that stands in a text as people write it. */
export function addressIn(text: string): string {
  if (/^www\./i.test(text)) return `http://${text}`;
  return /^[^\s:/@]+@[^\s:/@]+$/.test(text) ? `mailto:${text}` : text;
}

/** Where a link in a text that can be written leads. */
export const addressOfLink = (link: HTMLElement) => link.dataset.address || addressIn(link.textContent);
