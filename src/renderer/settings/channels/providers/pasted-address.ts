import { PROVIDER_DIRECTORY, tidyAddress, type ProviderId } from "@riziro/shared/providers";

/** The address of a service in a search for it. Of names without a path most are no addresses, such as "node.js". */
export function addressIn(query: string): string | undefined {
  const address = tidyAddress(query);
  const isMeant = /[/／]/.test(query) || address.startsWith("http:");
  return isMeant && /^https?:\/\/[^\s/]+\S*$/i.test(address) ? address : undefined;
}

export function isAddressOf(provider: ProviderId, address: string): boolean {
  const hostOf = (text: string) => URL.parse(text)?.host;
  return hostOf(address) !== undefined && hostOf(PROVIDER_DIRECTORY[provider].baseUrl) === hostOf(address);
}
