/** Secrets for the services that plugins use. The person enters them, and no page ever gets one back. */
import type { SecureStorage } from "@riziro/desktop";
import { createJsonDocument } from "@riziro/storage/files";
import type { SecretBox } from "@riziro/storage/secrets";
import { isRecord } from "@riziro/shared";
import type { PluginCredentialDeclaration, PluginManifest } from "@riziro/shared/plugins";
import { failedBecause } from "./operations";

/**
 * One entry of the file, kept under the key that `keyOf` makes.
 */
interface CredentialRecord {
  /** What the plugin wanted it for when the person entered it, as JSON. It serves nothing else. */
  declaration: string;
  encrypted: string;
}

interface CredentialsPorts {
  path: string;
  secrets: SecretBox;
  secureStorage: Pick<SecureStorage, "whyUnavailable">;
}

const LONGEST_SECRET = 8000;

export type Credentials = ReturnType<typeof createCredentials>;

export function createCredentials({ path, secrets, secureStorage }: CredentialsPorts) {
  const document = createJsonDocument<Record<string, CredentialRecord>>({
    path,
    initial: () => ({}),
    parse(stored) {
      if (!isRecord(stored)) throw new Error("不是插件凭据");
      // A malformed entry is dropped alone and does not make the whole file unreadable. Later
      // writes start from what was read, so they leave it out as well.
      return Object.fromEntries(Object.entries(stored).filter(([, record]) => isCredential(record))) as never;
    },
  });
  // The colon matters to `forget`: with the prefix "a:" it removes the entries of plugin "a" and
  // leaves those of "ab".
  const keyOf = ({ id }: PluginManifest, credentialId: string) => `${id}:${credentialId}`;
  const declarationsOf = ({ network }: PluginManifest) => network?.credentials ?? [];

  function recordOf(manifest: PluginManifest, declaration: PluginCredentialDeclaration): CredentialRecord | undefined {
    const record = document.read().value[keyOf(manifest, declaration.id)];
    // The texts must be identical. If an update of the plugin changes the origin, header or
    // scheme, the old secret no longer counts as entered, and the person has to enter it again
    // before it goes anywhere new.
    return record?.declaration === JSON.stringify(declaration) ? record : undefined;
  }

  return {
    /** The credentials that are there and can be used. */
    entered: (manifest: PluginManifest): string[] =>
      declarationsOf(manifest).flatMap((declaration) => (recordOf(manifest, declaration) ? [declaration.id] : [])),

    /** Null removes it. */
    set(manifest: PluginManifest, credentialId: string, secret: string | null): void {
      const declaration = declarationsOf(manifest).find(({ id }) => id === credentialId);
      if (!declaration) throw new Error("插件没有声明这个凭据");
      // Line breaks are refused because the secret becomes the value of a header. 8000 characters
      // still pass, 8001 do not.
      if (secret !== null && (secret.trim() === "" || secret.length > LONGEST_SECRET || /[\r\n]/.test(secret))) {
        throw new Error("凭据格式非法");
      }
      const { [keyOf(manifest, credentialId)]: _, ...others } = document.read().value;
      // Comes before the question about secure storage, so a secret can be removed even while none
      // can be saved.
      if (secret === null) return document.write(others);
      const why = secureStorage.whyUnavailable();
      if (why) throw new Error(`系统安全存储不可用，暂时无法保存凭据：${why}`);
      // Encrypts before anything is written: if that throws, the earlier record stays.
      const record = { declaration: JSON.stringify(declaration), encrypted: secrets.encryptToken(secret) };
      document.write({ ...others, [keyOf(manifest, credentialId)]: record });
    },

    // Makes the one header that carries the secret, and decrypts only after every check has
    // passed. The origin must equal the declared one exactly. With the scheme "bearer" the secret
    // "abc" becomes "Bearer abc"; otherwise it is sent as it is.
    headerFor(manifest: PluginManifest, credentialId: string, origin: string): Record<string, string> {
      const declaration = declarationsOf(manifest).find(({ id }) => id === credentialId);
      if (!declaration) throw failedBecause("插件没有声明这个凭据");
      if (declaration.origin !== origin) throw failedBecause("凭据只能发送到绑定的服务");
      const record = recordOf(manifest, declaration);
      if (!record) throw failedBecause("请在插件设置中配置服务凭据");
      const secret = secrets.decryptToken(record.encrypted);
      return { [declaration.header]: declaration.scheme === "bearer" ? `Bearer ${secret}` : secret };
    },

    forget(pluginId: string): void {
      const all = Object.entries(document.read().value);
      const others = all.filter(([key]) => !key.startsWith(`${pluginId}:`));
      // Writes only if something was removed, so a plugin without secrets leaves the file alone.
      if (others.length < all.length) document.write(Object.fromEntries(others));
    },
  };
}

/**
 * Looks at the shape only. Whether the declaration still fits is for `recordOf` to say.
 */
const isCredential = (record: unknown): boolean =>
  isRecord(record) && typeof record.declaration === "string" && typeof record.encrypted === "string";
