/** Secrets are sealed for this installation. A package has them in clear under its pass phrase, or not at all. */
import { isEncryptedToken, type SecretBox } from "@riziro/storage/secrets";
import { isRecord } from "@riziro/shared";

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

const SECRET_NAME = /key|token|secret|passw|auth|credential|cookie|session/i;

/** A server's description without what its owner signs in with. The names stay, so that others know what to fill in. */
export function withoutServerKeys(entry: unknown): unknown {
  if (!isRecord(entry)) return entry;
  const { env, headers, args, url } = entry;
  return {
    ...entry,
    ...(env !== undefined && { env: blank(env) }),
    ...(headers !== undefined && { headers: blank(headers) }),
    ...(Array.isArray(args) && { args: withoutSecretArguments(args) }),
    ...(typeof url === "string" && { url: withoutSecretsIn(url) }),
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

/** In a template, which need not be an address or JSON before it is filled in. What is filled in stays. */
const withoutSecretFields = (template: string): string =>
  template
    .replace(/(:\/\/)[^/?#@\s]*@/, "$1")
    .replace(/([\w-]*(?:key|token|secret|passw|auth|credential|appid)[\w-]*["']?\s*[=:]\s*["']?)[^"'&\s{}]+/gi, "$1");

const blank = (map: unknown) => (isRecord(map) ? Object.fromEntries(Object.keys(map).map((name) => [name, ""])) : {});

function withoutSecretArguments(args: unknown[]): unknown[] {
  return args.map((argument, place) => {
    if (typeof argument !== "string") return argument;
    const [name, ...value] = argument.split("=");
    if (value.length > 0 && SECRET_NAME.test(name!)) return `${name}=`;
    if (value.length > 0 && /^--?[\w-]+$/.test(name!)) return `${name}=${withoutSecretsIn(value.join("="))}`;
    const before = args[place - 1];
    const isValue = typeof before === "string" && /^--?[\w-]+$/.test(before) && !argument.startsWith("-");
    return isValue && SECRET_NAME.test(before) ? "" : withoutSecretsIn(argument);
  });
}

function withoutSecretsIn(text: string): string {
  const address = /^[a-z][\w+.-]*:\/\//i.test(text) ? URL.parse(text) : null;
  if (!address) return text;
  const names = [...address.searchParams.keys()].filter((name) => SECRET_NAME.test(name));
  if (!address.username && !address.password && names.length === 0) return text;
  [address.username, address.password] = ["", ""];
  for (const name of names) address.searchParams.set(name, "");
  return address.href;
}
