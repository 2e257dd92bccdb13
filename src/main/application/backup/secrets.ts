/** Secrets are sealed for this installation. A package has them in clear under its pass phrase, or not at all. */
import { isEncryptedToken, type SecretBox } from "@riziro/storage/secrets";
import { isRecord } from "@riziro/shared";
import { turnServerKeys, withoutSecretFields } from "@riziro/shared/secrets";

/** Marks a text that was sealed, so that the next computer seals it again. */
const OPENED = "rizirobackup1:";

export function mapTexts(value: unknown, turn: (text: string) => string): unknown {
  if (typeof value === "string") return turn(value);
  if (Array.isArray(value)) return value.map((one) => mapTexts(one, turn));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, one]) => [key, mapTexts(one, turn)]));
}

/** For a package. `missing` hears of a secret that nobody can read any more. */
export function withOpenSecrets(value: unknown, secrets: SecretBox, missing: () => void): unknown {
  return mapTexts(value, (text) => {
    if (!isEncryptedToken(text)) return text;
    try {
      return OPENED + secrets.decryptToken(text);
    } catch {
      missing();
      return "";
    }
  });
}

export const withoutSecrets = (value: unknown): unknown =>
  mapTexts(value, (text) => (isEncryptedToken(text) ? "" : text));

/** From a package. What was sealed elsewhere cannot be opened here, or was never meant to be sent from here. */
export const withSealedSecrets = (value: unknown, secrets: SecretBox): unknown =>
  mapTexts(withoutSecrets(value), (text) =>
    text.startsWith(OPENED) ? secrets.encryptToken(text.slice(OPENED.length)) : text,
  );

export const openedText = (text: string): string => (text.startsWith(OPENED) ? text.slice(OPENED.length) : text);

/** A server's description without what its owner signs in with. The names stay, so that others know what to fill in. */
export function withoutServerKeys(entry: unknown): unknown {
  if (!isRecord(entry)) return entry;
  const { env, headers } = entry;
  return {
    ...turnServerKeys(entry, () => ""),
    ...(env !== undefined && { env: blank(env) }),
    ...(headers !== undefined && { headers: blank(headers) }),
  };
}

export const eachRecord = (list: unknown, turn: (record: Record<string, unknown>) => unknown): unknown =>
  Array.isArray(list) ? list.map((one: unknown) => (isRecord(one) ? turn(one) : one)) : list;

/** What a team gives its members is given to them again on another computer. */
export const withoutTeamChannels = (config: unknown): unknown => {
  const { channels } = Object(config) as { channels?: unknown };
  if (!isRecord(config) || !Array.isArray(channels)) return config;
  return { ...config, channels: channels.filter((one) => !isRecord(one) || one["serverManaged"] !== true) };
};

export const withoutChannelKeys = (config: unknown): unknown =>
  isRecord(config)
    ? { ...config, channels: eachRecord(config["channels"], (channel) => ({ ...channel, apiKey: "" })) }
    : config;

/** Of the person's own tools of Chat the addresses and bodies hold keys, too. */
export function withoutToolKeys(settings: unknown): unknown {
  if (!isRecord(settings)) return settings;
  const customTools = eachRecord(settings["customTools"], (tool) =>
    isRecord(tool["httpConfig"]) ? { ...tool, httpConfig: withoutRequestKeys(tool["httpConfig"]) } : tool,
  );
  return { ...settings, toolCredentials: {}, customTools };
}

function withoutRequestKeys(config: Record<string, unknown>): Record<string, unknown> {
  const { headers, urlTemplate, bodyTemplate } = config;
  return {
    ...config,
    ...(headers !== undefined && { headers: blank(headers) }),
    ...(typeof urlTemplate === "string" && { urlTemplate: withoutSecretFields(urlTemplate) }),
    ...(typeof bodyTemplate === "string" && { bodyTemplate: withoutSecretFields(bodyTemplate) }),
  };
}

const blank = (map: unknown) => (isRecord(map) ? Object.fromEntries(Object.keys(map).map((name) => [name, ""])) : {});
