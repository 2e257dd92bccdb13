import { PROVIDER_DIRECTORY, type ProviderId } from "@riziro/shared/providers";

/** "https://api.example.com/v1", also when its beginning is missing. Undefined for whatever is no address of a service. */
export function addressIn(query: string): string | undefined {
  const typed = query.trim();
  if (/^https?:\/\/[^\s/]+\S*$/i.test(typed)) return typed;
  // A service of this machine or of the house has no certificate.
  if (/^(localhost|\d+(\.\d+){3})(:\d+)?(\/\S*)?$/i.test(typed)) return `http://${typed}`;
  return /^[\w-]+(\.[\w-]+)+(:\d+)?\/\S*$/.test(typed) ? `https://${typed}` : undefined;
}

export function isAddressOf(provider: ProviderId, address: string): boolean {
  const hostOf = (text: string) => URL.parse(text)?.host;
  return hostOf(address) !== undefined && hostOf(PROVIDER_DIRECTORY[provider].baseUrl) === hostOf(address);
}
