import { isRecord } from "@riziro/shared";
import type { PictureProvider, PictureSettings } from "../../pictures";
import { checkedServiceAddress } from "./service-address";
import type { ToolSettings } from "./settings";

const TOOL_ID = "gpt-image";

/** The tool's credentials hold the fields of each provider, under names that begin with the provider's. */
const fieldOf = (provider: PictureProvider, field: "ApiKeyEncrypted" | "BaseUrl" | "Model") => `${provider}${field}`;
const providerIn = (value: unknown): PictureProvider => (value === "xai" ? "xai" : "openai");

interface StoredPictureSettings extends Omit<PictureSettings, "apiKey"> {
  hasApiKey: boolean;
}

export function pictureSettingsIn(settings: ToolSettings, asked?: string): StoredPictureSettings {
  const stored = (name: string) => settings.credential(TOOL_ID, name);
  const provider = providerIn(asked || stored("provider"));
  const hasApiKey = settings.hasCredential(TOOL_ID, fieldOf(provider, "ApiKeyEncrypted"));
  const mode = stored("mode") || (hasApiKey ? "byok" : "official");
  return {
    provider,
    hasApiKey,
    mode: mode === "byok" ? "byok" : "official",
    baseUrl: stored(fieldOf(provider, "BaseUrl")),
    model: stored(fieldOf(provider, "Model")),
  };
}

export function pictureAccountIn(settings: ToolSettings): PictureSettings {
  const { hasApiKey: _, ...stored } = pictureSettingsIn(settings);
  return { ...stored, apiKey: settings.credential(TOOL_ID, fieldOf(stored.provider, "ApiKeyEncrypted")) };
}

/** What a page has sent, as it is stored. Without a new key the provider's own stays, unless that is to go. */
export function formPictureCredentials(settings: ToolSettings, sent: Record<string, string>): Record<string, string> {
  const { provider: chosen, mode } = pictureSettingsIn(settings, sent["provider"]);
  // The fields may be those of a provider that is no longer the chosen one.
  const provider = sent["fieldsOf"] ? providerIn(sent["fieldsOf"]) : chosen;
  const { apiKey = "", baseUrl, model } = sent;
  return {
    provider: chosen,
    mode: (sent["mode"] || mode) === "byok" ? "byok" : "official",
    ...(sent["removesKey"] === "true" && { [fieldOf(provider, "ApiKeyEncrypted")]: "" }),
    ...(apiKey.trim() && { [fieldOf(provider, "ApiKeyEncrypted")]: apiKey.trim() }),
    ...(baseUrl !== undefined && {
      [fieldOf(provider, "BaseUrl")]: checkedServiceAddress(baseUrl, /(\/v1)?(\/images(\/\w+)?)?\/*$/),
    }),
    ...(model !== undefined && { [fieldOf(provider, "Model")]: model.trim() }),
  };
}

/** An older file has one set of fields, which belong to the provider that it names. */
export function movedPictureCredentials(stored: unknown): Record<string, unknown> | undefined {
  if (!isRecord(stored)) return undefined;
  const { apiKey, apiKeyEncrypted, baseUrl, model, ...rest } = stored;
  const old = { ApiKeyEncrypted: apiKey || apiKeyEncrypted, BaseUrl: baseUrl, Model: model };
  if (Object.values(old).every((value) => value === undefined) && rest["provider"] && rest["mode"]) return undefined;
  const provider = providerIn(rest["provider"]);
  const hasKey = [old.ApiKeyEncrypted, rest["openaiApiKeyEncrypted"], rest["xaiApiKeyEncrypted"]].some(Boolean);
  const moved = Object.entries(old).flatMap(([field, value]) => {
    const name = fieldOf(provider, field as keyof typeof old);
    return value && !rest[name] ? [[name, value]] : [];
  });
  return { mode: hasKey ? "byok" : "official", ...rest, provider, ...Object.fromEntries(moved) };
}
