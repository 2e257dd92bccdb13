/** With this a phone can be connected by hand. Made once, and kept encrypted; early versions kept it in clear. */
import { randomBytes } from "node:crypto";
import { createJsonDocument } from "@riziro/storage/files";
import type { SecretBox } from "@riziro/storage/secrets";
import * as z from "zod";

/**
 * The encrypted shape is tried first, so an object with both fields counts as encrypted and loses
 * its clear `token` in parsing.
 */
const storedToken = z.union([z.object({ encrypted: z.string().min(1) }), z.object({ token: z.string().min(1) })]);

export function createTokenFile(path: string, { encryptToken, decryptToken }: SecretBox) {
  const document = createJsonDocument<z.infer<typeof storedToken> | undefined>({
    path,
    parse: (stored) => storedToken.parse(stored),
    initial: () => undefined,
  });
  function store(token: string): string {
    const encrypted = encryptToken(token);
    // Opened again before anything is written: if the box does not give the same token back, the
    // file stays as it was.
    if (decryptToken(encrypted) !== token) throw new Error("加密凭据核验失败，未修改源文件；请重试");
    document.write({ encrypted }, { dropsSecret: true });
    return token;
  }
  const replace = () => store(randomBytes(32).toString("hex"));

  return {
    load(): string {
      const { state, value } = document.read();
      if (state === "damaged") throw new Error("旧远控凭据文件损坏");
      if (!value) return replace();
      // A token found in clear is encrypted and written over the clear one during this load, and
      // the caller still gets the same token.
      return "encrypted" in value ? decryptToken(value.encrypted) : store(value.token);
    },
    replace,
  };
}
