/*
 * Finds the program that opens a file by default: xdg-mime gives the file's type, then the name of
 * the desktop entry for that type, and the entry gives name, command and icon. Without a type, an
 * entry or a command the result is undefined; a missing icon is merely left out.
 */
import { readFile } from "node:fs/promises";
import { basename, isAbsolute, join } from "node:path";
import { runProcess } from "../../processes";
import type { DefaultApplication } from "../../runtime";
import { dataHome } from "./trash";

/**
 * The person's own folder comes first, so an entry there wins over the system's.
 */
const dataFolders = () => [dataHome(), ...(process.env.XDG_DATA_DIRS || "/usr/local/share:/usr/share").split(":")];

async function query(...args: string[]): Promise<string> {
  const { exitCode, stdout } = await runProcess("xdg-mime", ["query", ...args], { timeoutMs: 4_000 });
  return exitCode === 0 ? stdout.trim() : "";
}

async function firstThatExists(paths: string[]): Promise<{ path: string; bytes: Buffer } | undefined> {
  for (const path of paths) {
    const bytes = await readFile(path).catch(() => undefined);
    if (bytes) return { path, bytes };
  }
  return undefined;
}

async function iconOf(name: string): Promise<string | undefined> {
  // The order is the preference: 48 pixels first, and all places in one folder before the next
  // folder.
  const themed = ["48x48", "64x64", "32x32", "128x128"].map((size) => `icons/hicolor/${size}/apps/${name}.png`);
  const places = [...themed, `icons/hicolor/scalable/apps/${name}.svg`, `pixmaps/${name}.png`];
  const icon = await firstThatExists(
    isAbsolute(name) ? [name] : dataFolders().flatMap((folder) => places.map((place) => join(folder, place))),
  );
  return icon && `data:image/${icon.path.endsWith(".svg") ? "svg+xml" : "png"};base64,${icon.bytes.toString("base64")}`;
}

export async function defaultApplicationFor(path: string): Promise<DefaultApplication | undefined> {
  const type = await query("filetype", path);
  const entryName = type && (await query("default", type));
  if (!entryName) return undefined;
  const entry = await firstThatExists(dataFolders().map((folder) => join(folder, "applications", entryName)));
  // Takes the first line with exactly this key, so "Name[zh_CN]=" does not count as "Name".
  const valueOf = (key: string) => new RegExp(`^${key}=(.+)$`, "m").exec(entry?.bytes.toString() ?? "")?.[1]!.trim();
  // "/usr/bin/gedit %U" gives "/usr/bin/gedit".
  const appPath = valueOf("Exec")?.split(/\s/)[0];
  if (!appPath) return undefined;
  const iconName = valueOf("Icon");
  const iconDataUrl = iconName && (await iconOf(iconName));
  return { name: valueOf("Name") ?? basename(appPath), appPath, ...(iconDataUrl && { iconDataUrl }) };
}
