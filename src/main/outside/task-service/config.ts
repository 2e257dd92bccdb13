/*
 * Joins the stored settings with two environment variables into one TaskConfig. Reading is
 * lenient: an unreadable document counts as empty and a value of the wrong kind as absent, so load
 * still gives a usable configuration. For the port the variable comes first, then the stored
 * value, then the default.
 */
import { createJsonDocument } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";

export interface TaskConfig {
  isEnabled: boolean;
  /** The variable has switched it on, and no setting switches it off. */
  isForced: boolean;
  port: number;
  defaultChannelId?: string | undefined;
  defaultModelId?: string | undefined;
}

const DEFAULT_AGENT_FABRIC_PORT = 47_631;

export function openTaskConfig(path: string) {
  const document = createJsonDocument<Record<string, unknown>>({
    path,
    initial: () => ({}),
    parse: (stored) => (isRecord(stored) ? stored : {}),
  });
  const stored = (): Record<string, unknown> => {
    try {
      return document.read().value;
    } catch (error) {
      console.warn("[DozerOdedid] 无法读取配置:", error);
      return {};
    }
  };
  // A variable of "70000" is out of range, so a stored 5000 is taken instead; 0 and the empty
  // string are refused too.
  const portIn = (value: unknown) => {
    const port = Number(value);
    return Number.isInteger(port) && port > 0 && port < 65_536 ? port : undefined;
  };
  const textIn = (value: unknown) => (typeof value === "string" && value !== "" ? value : undefined);

  return {
    load({ RIZIRO_AGENT_FABRIC, RIZIRO_AGENT_FABRIC_PORT } = process.env): TaskConfig {
      const { enabled, port, defaultChannelId, defaultModelId } = stored();
      const isForced = RIZIRO_AGENT_FABRIC === "1";
      return {
        isEnabled: isForced || enabled === true,
        isForced,
        port: portIn(RIZIRO_AGENT_FABRIC_PORT) ?? portIn(port) ?? DEFAULT_AGENT_FABRIC_PORT,
        defaultChannelId: textIn(defaultChannelId),
        defaultModelId: textIn(defaultModelId),
      };
    },
    // Reads the document directly and not through stored: after a failed read, writing over an
    // empty object would lose the other settings.
    setEnabled: (enabled: boolean) => document.write({ ...document.read().value, enabled }),
  };
}
