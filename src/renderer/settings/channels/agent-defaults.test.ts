/*
 * Checks how the agent defaults change when a channel goes, first in what withoutChannel returns,
 * then in whether forgetForAgents warns.
 */
import { expect, test, vi } from "vitest";
import { toast } from "../../lib/toast";
import { forgetForAgents, withoutChannel } from "./agent-defaults";

/**
 * vi.mock is hoisted above the imports, so the object its factory returns must be created through
 * vi.hoisted.
 */
const host = vi.hoisted(() => ({ listChannels: vi.fn(), getSettings: vi.fn(), updateSettings: vi.fn() }));
vi.mock("../../lib/desktop-api", () => ({ desktopAPI: host }));

test("when the default channel goes, the next one that serves agents takes its place, and the person hears of it", async () => {
  // The first model is disabled, so the expected "new" shows that the first enabled one is taken.
  const models = [
    { id: "old", enabled: false },
    { id: "new", enabled: true },
  ];
  const channel = (id: string, enabled = true) => ({ id, name: id.toUpperCase(), enabled, provider: "openai", models });
  const channels = [channel("off", false), channel("elsewhere"), channel("next")];
  host.listChannels.mockResolvedValue(channels);
  const defaults = { agentChannelIds: ["gone", "off", "next"], agentChannelId: "gone", agentModelId: "x" };
  expect(await withoutChannel(defaults, "gone")).toEqual({
    agentChannelIds: ["off", "next"],
    agentChannelId: "next",
    agentModelId: "new",
  });
  // One that came from a team or with a backup was never chosen, and serves as well.
  expect(await withoutChannel({ ...defaults, agentChannelIds: ["gone"] }, "gone")).toMatchObject({
    agentChannelId: "elsewhere",
  });
  // "off" is not the default, so the result holds the list alone and leaves the default as it was.
  expect(await withoutChannel(defaults, "off")).toEqual({ agentChannelIds: ["gone", "next"] });

  const warning = vi.spyOn(toast, "warning").mockReturnValue("");
  host.getSettings.mockResolvedValue(defaults);
  await forgetForAgents("off");
  expect(warning).not.toHaveBeenCalled();
  await forgetForAgents("gone");
  expect(warning).toHaveBeenCalledExactlyOnceWith("Agent 的默认渠道换成了「NEXT」", expect.anything());
});
