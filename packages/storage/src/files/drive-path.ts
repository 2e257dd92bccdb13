/**
 * The real path of what exists, as the system tells it. Of a drive that is a folder on a server Windows names the server.
 * The person does not know that name, and its command interpreter, and so `npm`, works in no such folder.
 */
import { realpathSync as realpathOfSystem } from "node:fs";
import { realpath as askSystem } from "node:fs/promises";
import { win32 } from "node:path";

const ask = realpathOfSystem.native;

export const realpath = async (path: string): Promise<string> => onItsDrive(path, await askSystem(path));
export const realpathSync = (path: string): string => onItsDrive(path, ask(path));

/** What each drive was when it was last asked. It may be another server's by now. */
const servers = new Map<string, string>();

export function onItsDrive(path: string, real: string, realOf: (drive: string) => string = ask): string {
  const drive = /^[a-z]:/i.exec(path)?.[0];
  if (!drive || !real.startsWith("\\\\")) return real;
  const placeBelow = (server: string | undefined) => {
    const way = server && win32.relative(server, real);
    return way === undefined || way.startsWith("..") || win32.isAbsolute(way)
      ? undefined
      : win32.join(`${drive}\\`, way);
  };
  const known = placeBelow(servers.get(drive));
  if (known) return known;
  servers.set(drive, realOf(`${drive}\\`));
  return placeBelow(servers.get(drive)) ?? real;
}
