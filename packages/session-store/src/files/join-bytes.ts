/** For lists of many records whose texts are known: joined as texts, all of them would be encoded again each time. */
export function joinBytes(parts: readonly Uint8Array[], separator: string): Buffer {
  const between = Buffer.from(separator);
  return Buffer.concat(parts.flatMap((part, place) => (place === 0 ? [part] : [between, part])));
}
