/*
 * Converts between Base64 and bytes, text or files.
 */
import { decodePlainText } from "@riziro/shared/text-encoding";

/**
 * `atob` gives one letter for each byte, with a code from 0 to 255.
 */
export const bytesOfBase64 = (data: string) => Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0));

export const textOfBase64 = (data: string): string => decodePlainText(bytesOfBase64(data));

export const fileOfBase64 = (data: string, name: string, type: string): File =>
  new File([bytesOfBase64(data)], name, { type });

export function base64Of(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    // Cuts off the head of the data address, up to its comma; without a comma nothing is left.
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,?/, ""));
    reader.onerror = () => reject(reader.error ?? new Error("文件无法读取"));
    reader.readAsDataURL(file);
  });
}
