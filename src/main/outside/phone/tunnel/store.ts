/** What is kept of the tunnel: the person's settings without their token in clear, and which program is in use. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { createJsonDocument } from "@riziro/storage/files";
import type { SecretBox } from "@riziro/storage/secrets";
import type { TunnelSettings } from "@riziro/shared/messages";
import * as z from "zod";
import { validateTunnelSettings } from "./settings";

const installed = z.object({ version: z.string(), binary: z.string() });
/**
 * The client in use, and at most one before it. `previous` has no `previous` of its own, so the
 * record cannot grow into a chain.
 */
const pointer = installed.extend({ previous: installed.optional() });
type InstalledClient = z.infer<typeof pointer>;

export type TunnelStore = ReturnType<typeof createTunnelStore>;

/** Without the token. */
function settingsIn({ encryptedToken: _, ...others }: Record<string, unknown>): Omit<TunnelSettings, "authToken"> {
  // The validator refuses settings that lack a token, so an empty one goes in and is taken out of
  // the result again.
  const { authToken: _token, ...settings } = validateTunnelSettings({ ...others, authToken: "" });
  return settings;
}

export function createTunnelStore(directory: string, { encryptToken, decryptToken }: SecretBox) {
  const config = createJsonDocument<Record<string, unknown> | undefined>({
    path: join(directory, "config.json"),
    // Gives back the record as it was stored, not the validated settings: those have lost
    // `encryptedToken`, which `shown` and `load` still need.
    parse(stored) {
      const known = z.record(z.string(), z.unknown()).parse(stored);
      // Called for its errors only, so that a record with invalid settings fails on reading.
      settingsIn(known);
      return known;
    },
    initial: () => undefined,
  });
  const current = createJsonDocument<InstalledClient | undefined>({
    path: join(directory, "current.json"),
    parse: (stored) => pointer.parse(stored),
    initial: () => undefined,
  });

  return {
    /** Without the token; undefined before the first. */
    shown(): { settings: Omit<TunnelSettings, "authToken">; hasToken: boolean } | undefined {
      const { value } = config.read();
      // `hasToken` comes from the presence of the encrypted text. Nothing is decrypted here, so it
      // does not tell whether the token can still be read.
      return value && { settings: settingsIn(value), hasToken: Boolean(value.encryptedToken) };
    },
    load(): TunnelSettings | undefined {
      const { value } = config.read();
      const encrypted = value?.encryptedToken;
      // A record without an encrypted token loads with an empty one. An error from `decryptToken`
      // reaches the caller.
      return value && { ...settingsIn(value), authToken: typeof encrypted === "string" ? decryptToken(encrypted) : "" };
    },
    save({ authToken, ...others }: TunnelSettings): void {
      // An empty token is not encrypted, and the spread below then adds no field. Saving with an
      // empty token therefore writes a record without one, and does not keep what was stored
      // before.
      const encryptedToken = authToken && encryptToken(authToken);
      config.write({ ...others, ...(encryptedToken && { encryptedToken }) }, { dropsSecret: true });
    },
    installed: () => current.read().value,
    setInstalled: (value: InstalledClient) => current.write(value),
    // Looks at the disk each time, since the record may name a binary that has been deleted
    // meanwhile.
    isThere: (client: { binary: string }) => existsSync(client.binary),
  };
}
