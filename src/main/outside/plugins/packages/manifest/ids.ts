import { isReplacementName } from "@riziro/storage/files";

const LABEL = "[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?";
const PLUGIN_ID = new RegExp(`^${LABEL}(?:\\.${LABEL})+$`);
/** No folder can have such a name on Windows. */
const DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)\./;
const LONGEST_PLUGIN_ID = 100;
const CONTRIBUTION_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,79}$/;

/** A domain in reverse order. It names the plugin's folder too. */
export const isPluginId = (id: unknown): id is string =>
  typeof id === "string" &&
  id.length <= LONGEST_PLUGIN_ID &&
  PLUGIN_ID.test(id) &&
  !DEVICE.test(id) &&
  !isReplacementName(id);

/** Of pages, tools, credentials and rules. */
export const isContributionId = (id: unknown): id is string => typeof id === "string" && CONTRIBUTION_ID.test(id);

export const trimmed = (value: unknown): string => (typeof value === "string" ? plain(value).trim() : "");

/** In one line: what a plugin has written cannot go on as if we had. The joiners that make one emoji of several stay. */
export const plain = (text: string): string => text.replace(/(?:(?![\u200c\u200d])[\p{Cc}\p{Cf}\u2028\u2029])+/gu, " ");
