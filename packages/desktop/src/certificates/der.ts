/** As much of ASN.1's binary form as a certificate takes. */
export const tagged = (tag: number, ...content: readonly Uint8Array[]): Buffer => {
  const body = Buffer.concat(content);
  const bytes = body.length < 0x80 ? [body.length] : [...lengthBytes(body.length)];
  return Buffer.concat([Buffer.from([tag, ...bytes]), body]);
};

function lengthBytes(length: number): number[] {
  const bytes = length < 0x100 ? [length] : [length >> 8, length & 0xff];
  return [0x80 | bytes.length, ...bytes];
}

export const sequence = (...parts: readonly Uint8Array[]) => tagged(0x30, ...parts);
export const set = (...parts: readonly Uint8Array[]) => tagged(0x31, ...parts);
export const octets = (...parts: readonly Uint8Array[]) => tagged(0x04, ...parts);
export const utf8 = (text: string) => tagged(0x0c, Buffer.from(text));
export const truth = tagged(0x01, Buffer.from([0xff]));
export const bits = (content: Uint8Array, unusedBits = 0) => tagged(0x03, Buffer.from([unusedBits]), content);

/** Of a positive number: a first bit that is set would make it negative. */
export function integer(bytes: Uint8Array): Buffer {
  const first = bytes.findIndex((byte) => byte !== 0);
  const short = first < 0 ? Buffer.from([0]) : bytes.subarray(first);
  return tagged(0x02, Buffer.from(short[0]! & 0x80 ? [0] : []), short);
}

export function objectId(dotted: string): Buffer {
  const [first, second, ...others] = dotted.split(".").map(Number) as [number, number, ...number[]];
  const bytes = others.flatMap((number) => {
    const groups = [number & 0x7f];
    for (let rest = number >> 7; rest > 0; rest >>= 7) groups.unshift((rest & 0x7f) | 0x80);
    return groups;
  });
  return tagged(0x06, Buffer.from([first * 40 + second, ...bytes]));
}

/** Years from 2050 on need four digits. */
export function time(at: number): Buffer {
  const text = new Date(at).toISOString().replace(/[-:T]|\.\d+/g, "");
  return Number(text.slice(0, 4)) < 2050 ? tagged(0x17, Buffer.from(text.slice(2))) : tagged(0x18, Buffer.from(text));
}
