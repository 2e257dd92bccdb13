/*
 * Keeps the proxy settings in a JSON document, with the address encrypted whenever it carries a
 * password. Showing, using and updating all begin with `read()`, which encrypts an openly stored
 * password before it hands anything on. Pages get the address without its password, while requests
 * get it decrypted. A change is therefore merged into what pages see, and the stored address is
 * put back when that text returns unaltered.
 */
import type { ProxySettings } from "@riziro/shared/messages";
import { hasProxyPassword, readProxyAddress, withoutProxyLogin, withoutProxyPassword } from "@riziro/shared/providers";
import { createJsonDocument, DocumentRefusal } from "@riziro/storage/files";
import { isEncryptedToken, type SecretBox } from "@riziro/storage/secrets";

/** What the user chose about the proxy. All throw when it cannot be read: then nobody knows that there is none. */
interface ProxySettingsStore {
  /** As pages see it. */
  shown(): ProxySettings;
  /** As requests need it. */
  inForce(): Omit<ProxySettings, "hasPassword">;
  /** What is not among the changes stays. */
  update(changes: Partial<ProxySettings>): void;
}

type Stored = Omit<ProxySettings, "hasPassword">;

export function createProxySettings({ path, secrets }: { path: string; secrets: SecretBox }): ProxySettingsStore {
  const document = createJsonDocument<Stored>({
    path,
    parse: asSettings,
    initial: () => ({ enabled: false, mode: "system", manualUrl: "" }),
    refusesDamaged: true,
  });

  function read(): Stored {
    let stored: Stored;
    try {
      stored = document.read().value;
    } catch (error) {
      console.error("[代理配置] 读取配置失败:", error instanceof DocumentRefusal ? error.message : error);
      throw new Error(`代理设置无法读取，为避免绕过代理已停止联网。请修复或移走 ${path} 后重试`, { cause: error });
    }
    return hasProxyPassword(stored.manualUrl) ? protect(stored) : stored;
  }

  /** Early versions stored the address as it was typed. */
  function protect(stored: Stored): Stored {
    const next = { ...stored, manualUrl: secrets.encryptToken(stored.manualUrl) };
    // The file being replaced holds the password in the open, so the write is marked as dropping a
    // secret.
    document.write(next, { dropsSecret: true });
    return next;
  }

  function addressIn({ manualUrl }: Stored): string {
    return isEncryptedToken(manualUrl) ? secrets.decryptToken(manualUrl) : manualUrl;
  }

  function shown(): ProxySettings {
    const { enabled, mode, manualUrl } = read();
    let address = "";
    try {
      address = addressIn({ enabled, mode, manualUrl });
    } catch {
      // Encrypted on another machine: the user types it again.
    }
    // `hasPassword` looks at the stored token, so it stays true when decryption failed and the
    // address is shown empty.
    return { enabled, mode, manualUrl: withoutProxyPassword(address), hasPassword: isEncryptedToken(manualUrl) };
  }

  return {
    shown,
    inForce() {
      const stored = read();
      // Unlike in `shown()`, a failed decryption is thrown here: a request must not take it for
      // having no proxy.
      return { ...stored, manualUrl: addressIn(stored) };
    },
    update(changes) {
      if (typeof changes !== "object" || changes === null) throw new Error("代理配置必须是一个对象");
      const { enabled, mode, manualUrl } = asSettings({ ...shown(), ...changes });
      const typed = manualUrl.trim();
      const isUnchanged = typed !== "" && typed === shown().manualUrl;
      const before = read().manualUrl;
      const address = isUnchanged ? before : checkedAddress(typed, enabled && mode !== "system");
      const next = { enabled, mode, manualUrl: hasProxyPassword(address) ? secrets.encryptToken(address) : address };
      try {
        document.write(next, { dropsSecret: isEncryptedToken(before) && next.manualUrl !== before });
      } catch (error) {
        console.error("[代理配置] 保存配置失败:", error);
        throw new Error("保存代理配置失败", { cause: error });
      }
      console.info("[代理配置] 配置已保存:", { enabled, mode, manualUrl: withoutProxyLogin(manualUrl) });
    },
  };
}

/**
 * Empty text passes only while the proxy is off or follows the system. A fault is thrown before
 * anything is written.
 */
function checkedAddress(typed: string, isNeeded: boolean): string {
  if (!typed && !isNeeded) return "";
  const read = readProxyAddress(typed);
  if ("fault" in read) throw new Error(read.fault);
  return read.address;
}

function asSettings(value: unknown): Stored {
  if (typeof value !== "object" || value === null) throw new Error("代理配置必须是一个对象");
  const { enabled, mode, manualUrl = "" } = value as Partial<Stored>;
  if (typeof manualUrl !== "string") throw new Error("代理地址必须是文字");
  return { enabled: Boolean(enabled), mode: String(mode), manualUrl };
}
