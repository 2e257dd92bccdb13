/*
 * Checks how stored records and updates become settings: defaults, limits, keys under earlier
 * names, and what is kept or dropped.
 */
import { expect, test } from "vitest";
import type { AppSettings, AppSettingsUpdate } from "./app-settings";
import { defaultAppSettings, formAppSettings, mergeAppSettings } from "./form-settings";

// The second part of a row names only the keys of interest; others may be present in the result.
// Where a key is stored under both names, the current one wins, even when it is false.
test.each<[stored: Record<string, unknown>, read: Partial<AppSettings>]>([
  [{}, { themeMode: "light", interfaceVariant: "classic", agentRuntime: "pi", notificationsEnabled: true }],
  [{}, { feishuSessionMirror: { mode: "off" }, goalProposalPolicy: "alwaysAsk", turnSuggestionsEnabled: true }],
  [
    { tabletModeEnabled: true, tabletModePort: 5000 },
    { kelvoModeEnabled: true, kelvoModePort: 5000 },
  ],
  [{ kelvoModeEnabled: false, tabletModeEnabled: true }, { kelvoModeEnabled: false }],
  [{ pluginSystemEnabled: true }, { developerModeEnabled: true }],
  [
    { agentRuntime: "codex", goalProposalPolicy: "never" },
    { agentRuntime: "claude", goalProposalPolicy: "alwaysAsk" },
  ],
  [
    { chatContentWidth: 100, handoffSuggestTurnCount: 3.7 },
    { chatContentWidth: 560, handoffSuggestTurnCount: 3 },
  ],
  [
    { chatContentWidth: "wide", handoffSuggestTurnCount: -1 },
    { chatContentWidth: 736, handoffSuggestTurnCount: 0 },
  ],
])("%j reads as %j", (stored, read) => {
  expect(formAppSettings(stored)).toMatchObject(read);
});

test("unknown keys are kept, retired ones are not, and absent ones stay absent", () => {
  // The port comes back as kelvoModePort, so its earlier name must be gone. The 1 inside the
  // record passes because the contents of records are not checked.
  const settings = formAppSettings({ coreTabStates: { local: 1 }, retiredModeEnabled: true, tabletModePort: 1 });
  expect(settings).toHaveProperty("coreTabStates", { local: 1 });
  for (const key of ["retiredModeEnabled", "tabletModePort", "goalIdleCheckinMinutes", "mainWindowState"]) {
    expect(settings).not.toHaveProperty(key);
  }
});

test.each<[update: object, result: Partial<AppSettings>]>([
  [
    { userMessagePosition: "center", previewModePreference: "window" },
    { userMessagePosition: "right", previewModePreference: "tab" },
  ],
  [{ pluginSystemEnabled: true }, { developerModeEnabled: true }],
  [{ pluginSystemEnabled: true, developerModeEnabled: false }, { developerModeEnabled: false }],
  [{ voiceDictation: { enabled: true } }, { voiceDictation: { enabled: true } as never }],
])("the update %j gives %j", (update, result) => {
  // The stored appId makes the last row telling: an update with only enabled replaces the whole
  // nested record, and appId is gone afterwards.
  const before = formAppSettings({ ...defaultAppSettings(), voiceDictation: { appId: "a" } });
  const after = mergeAppSettings(before, update as AppSettingsUpdate);
  // Compares all keys, so an update that touched anything beyond its row would fail here.
  expect(after).toEqual({ ...before, ...result });
});
