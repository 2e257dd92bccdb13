/** The pictures that a tool has left on the disk, wherever its answer names them. */
import { asText, isRecord } from "@riziro/shared";

interface ToolPicture {
  path: string;
  filename: string;
  mediaType: string;
}

const MEDIA_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp", "image/svg+xml"];
const MOST_PICTURES = 20;
const DEEPEST = 5;

export function picturesIn(result: unknown): ToolPicture[] {
  const found = new Map<string, ToolPicture>();
  const seen = new Set<unknown>();

  function look(value: unknown, depth: number): void {
    if (!isRecord(value) || depth >= DEEPEST || seen.has(value)) return;
    seen.add(value);
    const named = Array.isArray(value.imageAttachments) ? value.imageAttachments : [];
    for (const picture of [value.image, ...(named as unknown[])].flatMap(pictureOf)) {
      if (found.size < MOST_PICTURES && !found.has(picture.path)) found.set(picture.path, picture);
    }
    for (const inner of [value.output, value.details, value.structuredContent]) look(inner, depth + 1);
  }
  look(result, 0);
  return [...found.values()];
}

function pictureOf(value: unknown): ToolPicture[] {
  if (!isRecord(value)) return [];
  const { localPath, filename, mediaType } = value;
  const [path, name] = [localPath, filename].map((text) => asText(text).trim());
  if (!path || !name || typeof mediaType !== "string" || !MEDIA_TYPES.includes(mediaType)) return [];
  return [{ path, filename: name, mediaType }];
}
