import { copyFileSync, linkSync, lstatSync, mkdirSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { createPace } from "../work";

/**
 * The same files at a second place, for the price of their names. `place` is their path in both folders, with `/`.
 * Resolves with their size. There are tens of thousands: asked one by one, a busy machine would need minutes.
 */
export async function linkTree(
  from: string,
  to: string,
  place: string,
  isWanted: (place: string) => boolean = () => true,
): Promise<number> {
  const pace = createPace();
  let bytes = 0;
  async function take(name: string): Promise<void> {
    await pace();
    const [source, target] = [join(from, name), join(to, name)];
    const stats = lstatSync(source);
    if (stats.isFile()) {
      linkOrCopy(source, target);
      bytes += stats.size;
    } else if (stats.isDirectory()) {
      mkdirSync(target, { recursive: true });
      for (const each of readdirSync(source)) if (isWanted(`${name}/${each}`)) await take(`${name}/${each}`);
    }
  }
  mkdirSync(dirname(join(to, place)), { recursive: true });
  await take(place);
  return bytes;
}

/** Another disk takes no links, and some file systems know none. */
export function linkOrCopy(source: string, target: string): void {
  try {
    linkSync(source, target);
  } catch {
    copyFileSync(source, target);
  }
}
