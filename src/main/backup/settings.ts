/** The settings of another computer take the place of those here, but for what is about that computer. */
import { isDeepStrictEqual } from "node:util";
import type { SettingsStore } from "@riziro/session-store/settings";
import { isRecord } from "@riziro/shared";
import type { AppSettings, AppSettingsUpdate } from "@riziro/shared/settings";
import type { SecretBox } from "@riziro/session-store/secrets";

/** Windows and tabs as they stood there, programs and services that are called, and what the person was told there. */
const OF_ONE_COMPUTER: readonly (keyof AppSettings)[] = [
  "onboardingCompleted",
  "environmentCheckSkipped",
  "lastEnvironmentCheck",
  "tutorialBannerDismissed",
  "coachTourVersion",
  "developerModeEnabled",
  "mainWindowState",
  "planningWindowState",
  "coreTabStates",
  "tabState",
  "agentShellPreference",
  "browserRiskAcknowledged",
  "siteIconServiceUrl",
  "pageTranslationUrl",
  "certificateBlacklistUrl",
  "installerManifestUrl",
  "kelvoModeEnabled",
  "kelvoModePort",
  "autoLaunch",
];

export async function joinSettings(
  packed: unknown,
  settings: Pick<SettingsStore, "get" | "update">,
  secrets: SecretBox,
  keep: () => Promise<void>,
): Promise<boolean> {
  if (!isRecord(packed)) throw new Error("不是应用设置");
  const own = settings.get();
  const foreign = Object.entries(packed).filter(([name]) => !OF_ONE_COMPUTER.includes(name as keyof AppSettings));
  const changes = foreign.flatMap(([name, value]) => {
    const given = name === "voiceDictation" ? withToken(value, secrets) : value;
    const isSame = isDeepStrictEqual(JSON.parse(JSON.stringify(Reflect.get(own, name) ?? null)), given);
    return isSame || isKnownDictation(name, own, given) ? [] : [[name, given] as const];
  });
  if (changes.length === 0) return false;
  await keep();
  settings.update(Object.fromEntries(changes) as AppSettingsUpdate);
  return true;
}

/** The store takes a token in clear, and seals it itself. */
function withToken(value: unknown, secrets: SecretBox): unknown {
  if (!isRecord(value)) return value;
  const { accessToken, ...options } = value;
  const isSet = typeof accessToken === "string" && accessToken !== "";
  return isSet ? { ...options, accessToken: secrets.decryptToken(accessToken) } : options;
}

/** Nobody can tell whether the token is the same, so one that is set here stays. */
function isKnownDictation(name: string, { voiceDictation }: AppSettings, given: unknown): boolean {
  if (name !== "voiceDictation" || !voiceDictation || !isRecord(given)) return false;
  const { hasAccessToken, ...own } = voiceDictation;
  const { accessToken, ...options } = given;
  return isDeepStrictEqual(own, options) && (hasAccessToken || accessToken === undefined);
}
