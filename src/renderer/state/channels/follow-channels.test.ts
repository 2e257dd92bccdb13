/*
 * Runs `followChannels` against a mocked host and a fresh store, and checks what lands in the
 * desktop's list and its failure atom. No Core is selected in these stores, so only the desktop's
 * half reads and subscribes. Each successful load returns a channel named after its number, which
 * shows from which load the list came.
 */
import type { Channel, DesktopApi } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { beforeEach, expect, test, vi } from "vitest";
import { channelRefreshTriggerAtom, desktopChannelsAtom, channelsFailureAtom } from "./channel-list";
import { followChannels } from "./follow-channels";

/**
 * Hoisted because `vi.mock` is moved above the imports, and its factory needs this object by then.
 */
const host = vi.hoisted(() => ({
  listChannels: vi.fn<DesktopApi["listChannels"]>(),
  onAgentStreamEvent: vi.fn<DesktopApi["onAgentStreamEvent"]>(() => () => {}),
}));
vi.mock("../../lib/desktop-api", () => ({ desktopAPI: host }));

const channelNamed = (name: string) => ({ id: name, name }) as Channel;

beforeEach(() => {
  vi.clearAllMocks();
  let loads = 0;
  host.listChannels.mockImplementation(async () => [channelNamed(`load ${++loads}`)]);
});

test("the list is read again when the host or a Core has changed it, and only then", async () => {
  const store = createStore();
  const end = followChannels(store);
  // The callback that `onCatalogChanged` handed to the host; calling it plays a host event.
  const push = host.onAgentStreamEvent.mock.calls[0]![0];
  const invalidate = (revision: number, catalog = "channels", workspaceSlug: string | null = null) =>
    push({ sessionId: "", payload: { kind: "catalog_invalidation", catalog, workspaceSlug, revision } });

  invalidate(5);
  invalidate(6, "skills");
  invalidate(7, "channels", "demo");
  // One load at the start and one for revision 5. Revision 6 names another catalog and 7 a
  // workspace, so neither reads again.
  expect(host.listChannels).toHaveBeenCalledTimes(2);
  await vi.waitFor(() => expect(store.get(desktopChannelsAtom)).toEqual([channelNamed("load 2")]));
  end();
});

test("a list that cannot be read leaves the one that there is, until it is asked for again", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const store = createStore();
  const end = followChannels(store);
  await vi.waitFor(() => expect(store.get(desktopChannelsAtom)).not.toBeNull());

  // Rejects the next load only. The counter does not move, and the load after it succeeds again.
  host.listChannels.mockRejectedValueOnce(new Error("渠道文件已损坏"));
  store.set(channelRefreshTriggerAtom, (count) => count + 1);
  await vi.waitFor(() => expect(store.get(channelsFailureAtom)).toBe("渠道文件已损坏"));
  expect(store.get(desktopChannelsAtom)).toEqual([channelNamed("load 1")]);

  store.set(channelRefreshTriggerAtom, (count) => count + 1);
  await vi.waitFor(() => expect(store.get(channelsFailureAtom)).toBeNull());
  end();
});
