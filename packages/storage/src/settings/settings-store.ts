import { asText } from "@riziro/shared";
import {
  defaultAppSettings,
  formAppSettings,
  mergeAppSettings,
  type AppSettings,
  type AppSettingsUpdate,
  type VoiceDictationUpdate,
} from "@riziro/shared/settings";
import { createJsonDocument, fileStamp, stampOfMoment } from "../files";
import { isEncryptedToken, type SecretBox } from "../secrets";
import { checkRecord, checkUpdate } from "./check-update";

/**
 * The one document of user preferences, which a Core on this machine may share. It is kept in memory until the file changes.
 * What it hands out never holds a secret: every reader, a page too, learns only whether one is set.
 */
export interface SettingsStore {
  /** Read-only. Every update makes a new record. */
  get(): Readonly<AppSettings>;
  /**
   * Merges and writes the settings, then tells the listeners. Updates may come from pages and are checked here.
   * Throws when they cannot be written; then nothing has changed.
   */
  update(update: AppSettingsUpdate): Readonly<AppSettings>;
  onChange(listener: () => void): () => void;
  /** The access token of voice dictation in clear, "" when none is set. Only for the call to the service. */
  voiceDictationToken(): string;
}

interface Preferences {
  settings: AppSettings;
  /** Encrypted; lies in the file within the record `voiceDictation`. */
  accessToken: string;
}

export function createSettingsStore({ path, secrets }: { path: string; secrets: SecretBox }): SettingsStore {
  const document = createJsonDocument<object>({ path, parse: checkRecord, initial: defaultAppSettings });
  const listeners = new Set<() => void>();
  let current: Preferences | undefined;
  let stamp: string | undefined;

  function load(): Preferences {
    if (current && stamp === stampOfMoment(path)) return current;
    const { state, value } = document.read();
    if (state === "damaged") console.error("[设置] 读取失败:", `文件已损坏，使用默认设置: ${path}`);
    current = fromFile(value);
    if (current.accessToken && !isEncryptedToken(current.accessToken)) protectToken(current);
    stamp = fileStamp(path);
    return current;
  }

  /** Early versions stored the token as it was typed. */
  function protectToken(preferences: Preferences): void {
    try {
      preferences.accessToken = secrets.encryptToken(secrets.decryptToken(preferences.accessToken));
      document.write(toFile(preferences), { dropsSecret: true });
    } catch (error) {
      console.error("[设置] 语音输入凭证加密失败:", error);
    }
  }

  function nextToken(stored: string, dictation: AppSettingsUpdate["voiceDictation"]): string {
    if (!dictation || dictation.accessToken === null) return "";
    const given = dictation.accessToken;
    return typeof given === "string" && given.trim() !== "" ? secrets.encryptToken(given) : stored;
  }

  return {
    get() {
      try {
        return load().settings;
      } catch (error) {
        console.error("[设置] 读取失败:", error);
        return defaultAppSettings();
      }
    },

    update(update) {
      const changes = checkUpdate(update);
      const { settings, accessToken } = orRefuse(load);
      const token = "voiceDictation" in changes ? nextToken(accessToken, changes.voiceDictation) : accessToken;
      const next = withToken(mergeAppSettings(settings, changes), token);
      const dropsSecret = accessToken !== "" && token !== accessToken;
      // Tabs come and go many times a second when agents hand out work.
      const sharesFlush = Object.keys(changes).every((key) => key === "coreTabStates");
      orRefuse(() => document.write(toFile(next), { dropsSecret, sharesFlush }));
      current = next;
      stamp = fileStamp(path);
      console.info(`[设置] 已更新 keys: ${Object.keys(changes).join(", ")}`);
      for (const listener of listeners) {
        try {
          listener();
        } catch (error) {
          console.error("[设置] 变更通知失败:", error);
        }
      }
      return next.settings;
    },

    onChange(listener) {
      const entry = () => listener();
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },

    voiceDictationToken: () => secrets.decryptToken(load().accessToken),
  };
}

function orRefuse<Result>(work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    console.error("[设置] 写入失败:", error);
    throw new Error("写入应用设置失败", { cause: error });
  }
}

function fromFile(stored: object): Preferences {
  const settings = formAppSettings({ ...stored });
  const { accessToken }: VoiceDictationUpdate = settings.voiceDictation ?? {};
  return withToken(settings, asText(accessToken));
}

/** Takes the secret itself out of the settings and notes whether there is one. */
function withToken(settings: AppSettings, accessToken: string): Preferences {
  if (!settings.voiceDictation) return { settings, accessToken: "" };
  const { accessToken: _, ...options }: VoiceDictationUpdate = settings.voiceDictation;
  const voiceDictation = { ...options, hasAccessToken: accessToken !== "" };
  return { settings: { ...settings, voiceDictation }, accessToken };
}

function toFile({ settings, accessToken }: Preferences): object {
  if (!settings.voiceDictation) return settings;
  const { hasAccessToken: _, ...voiceDictation } = settings.voiceDictation;
  return { ...settings, voiceDictation: accessToken ? { ...voiceDictation, accessToken } : voiceDictation };
}
