/**
 * `atob` gives one character per byte; decoding those bytes as UTF-8 restores the text.
 */
export const textOfBase64 = (data: string): string =>
  new TextDecoder().decode(Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0)));
