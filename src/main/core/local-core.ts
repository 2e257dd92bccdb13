import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { HttpClient } from "@riziro/desktop/network";
import { createCoreRequests } from "./connection/requests";
import { DESCRIPTOR, parseCoreDescriptor } from "./descriptor";
import type { LocalCore } from "./targets";

const PATIENCE_MS = 2000;

/**
 * A Core that works on this machine with the data in `configDir`: somebody else's desktop has brought it here, for example.
 * What it has left behind says nothing: it has to answer.
 */
export async function findLocalCore(configDir: string, http: HttpClient): Promise<LocalCore | undefined> {
  const text = await readFile(join(configDir, DESCRIPTOR), "utf8").catch(() => "");
  const found = parseCoreDescriptor(text);
  if (!found) return undefined;
  const way = { http, baseUrl: `http://127.0.0.1:${found.port}`, token: found.token };
  try {
    const { coreId } = await createCoreRequests(way).identity(PATIENCE_MS);
    return coreId === found.coreId ? { coreId, way } : undefined;
  } catch {
    return undefined;
  }
}
