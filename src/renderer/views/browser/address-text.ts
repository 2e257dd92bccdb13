import { isPrivateAddress } from "@riziro/shared/networks";

const addressLike = /^([a-z\d.-]+|\[::1\])(:\d{1,5})?(?=$|[/?#])/i;
const isLocalName = /^(localhost|\[::1\]|([a-z\d-]+\.)+local)$/i;

function isLocal(typed: string): boolean {
  const host = addressLike.exec(typed)?.[1] ?? "";
  return isLocalName.test(host) || isPrivateAddress(host);
}
const domainLike = /^[a-z\d-]+(\.[a-z\d-]+)+\S*$/i;

/** What somebody has typed as an address; what is none becomes a search. Empty when there is nothing to open. */
export function normalizeBrowserInput(text: string, searchAddress: string): string {
  const typed = text.trim();
  // Of other schemes the host says that they do not open. The path of a file is nothing for a search service.
  if (typed === "" || /^[a-z][a-z\d+.-]*:\/\//i.test(typed)) return typed;
  // Whoever types Chinese gets these signs with the same keys.
  const plain = typed.replace(/[。．：／]/g, (sign) => ({ "：": ":", "／": "/" })[sign] ?? ".");
  if (/^https?:\/\/\S+$/i.test(plain)) return plain;
  if (isLocal(plain)) return `http://${plain}`;
  if (domainLike.test(plain)) return `https://${plain}`;
  return searchAddressOf(typed, searchAddress);
}

export const searchAddressOf = (text: string, searchAddress: string) =>
  `${searchAddress}?q=${encodeURIComponent(text)}`;

/** As people read it: with their own letters, but with no sign that cannot be seen or turns the others around. */
export const readableAddress = (address: string) =>
  address.replace(/(?:%[89a-f][\da-f])+/gi, (codes) => {
    try {
      const letters = decodeURIComponent(codes);
      return /[\p{C}\p{Z}]/u.test(letters) ? codes : letters;
    } catch {
      return codes;
    }
  });
