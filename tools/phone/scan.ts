import jsQR from "jsqr";
import { PNG } from "pngjs";
import type { ScannedCode } from ".";

/** What a camera reads from the picture that the desktop shows. */
export const scan = (dataUrl: string): ScannedCode =>
  readPicture(Buffer.from(dataUrl.slice(dataUrl.indexOf(",") + 1), "base64"));

/** A PNG, such as a picture of the whole screen. */
export function readPicture(picture: Buffer): ScannedCode {
  const { data, width, height } = PNG.sync.read(picture);
  const found = jsQR(new Uint8ClampedArray(data), width, height);
  if (!found) throw new Error("There is no code in the picture");
  return JSON.parse(found.data) as ScannedCode;
}
