/** What pages ask about Core targets themselves. */
import type { PageMessages } from "@riziro/desktop";
import type { RequestName } from "@riziro/shared/messages";
import type { Core } from "./index";
import { createCatalogCache } from "./catalog-cache";
import { createSharing } from "./sharing";

/** While this desktop serves the data itself. */
const refusals: Record<string, readonly RequestName[]> = {
  "本机直跑的渠道由桌面管理，不能直接写入 Core": [
    "core-target:create-channel",
    "core-target:update-channel",
    "core-target:delete-channel",
    "core-target:fetch-models",
    "core-target:test-channel",
  ],
  "当前数据由桌面旧版存储管理，不能执行 Core 维护操作": [
    "core-domain:storage-gc-prepare",
    "core-domain:storage-gc-preview",
    "core-domain:storage-gc-purge",
  ],
  "当前窗口使用本机，请用系统的文件夹选择器": [
    "agent:core-fs-overview",
    "agent:core-fs-list",
    "agent:core-fs-probe",
    "agent:core-fs-plan",
    "agent:core-fs-create-dir",
  ],
  "当前桌面入口不支持持久Chat请求；不会回退旧入口": ["chat:request-status"],
  // As for every refusal of a submission: the page learns that nothing was sent.
  "CHAT_SUBMIT_REJECTED: 当前桌面入口不支持持久Chat请求；不会回退旧入口": ["chat:submit-request"],
};

/**
 * Ties each request name to the part that answers it. Where the answer depends on who asks, the
 * handler takes the window from its first argument; the others leave that argument unused. What a
 * handler throws or rejects with is not caught here.
 */
export function registerCoreHandlers(messages: PageMessages, core: Core): void {
  const { targets, pair } = core;
  const catalogs = createCatalogCache(core);
  // The catalogue cache brings answers of its own. They are handed to the core and not to
  // messages, unlike everything below.
  core.answerOnDesktop(catalogs.answers);
  messages.handle("core-target:list", ({ window }) => targets.snapshot(window.id));
  messages.handle("core-target:select", ({ window }, targetId) => targets.select(targetId, window));
  messages.handle("core-target:test", (_, input) => targets.test(input));
  messages.handle("core-target:add", (_, input) => targets.add(input));
  // The snapshot is taken after the removal, so the page gets the list without the target and need
  // not ask again.
  messages.handle("core-target:remove", ({ window }, targetId) => {
    targets.remove(targetId);
    return targets.snapshot(window.id);
  });
  messages.handle("core-target:update", (_, targetId, input) => targets.update(targetId, input));
  // Waits for the saving before it takes the snapshot; otherwise the page could be shown the
  // endpoints as they were. A failed saving rejects, and no snapshot is sent. Selecting an
  // endpoint below follows the same order.
  messages.handle("core-target:save-endpoint", async ({ window }, targetId, input) => {
    await targets.saveEndpoint(targetId, input);
    return targets.snapshot(window.id);
  });
  messages.handle("core-target:select-endpoint", async ({ window }, targetId, endpointId) => {
    await targets.selectEndpoint(targetId, endpointId);
    return targets.snapshot(window.id);
  });
  messages.handle("core-target:test-endpoint", (_, targetId, endpointId) => targets.testEndpoint(targetId, endpointId));
  messages.handle("core-target:remove-endpoint", (_, targetId, endpointId) =>
    targets.removeEndpoint(targetId, endpointId),
  );
  // The window goes along because the folder dialog belongs to it, and because the upload is bound
  // to the Core that this window has selected.
  messages.handle("agent:select-and-upload-folder", ({ window }, request) => core.uploadFolder(request, window));
  const sharing = createSharing(targets);
  messages.handle("core-connection:state", () => sharing.state());
  messages.handle("core-connection:retry-local", () => targets.startLocal());
  messages.handle("core-connection:end-local", () => targets.endLocal());
  messages.handle("core-connection:set-sharing", (_, isEnabled) => sharing.setEnabled(isEnabled));
  // Passed on as a rest list, so that durations the page leaves out are left out for sharing too,
  // and do not arrive as undefined arguments.
  messages.handle("core-connection:invite", (_, ...durations) => sharing.invite(...durations));
  messages.handle("core-connection:revoke", (_, id) => sharing.revoke(id));
  // Pairing comes first because it yields the id to select. If it fails, select is not reached and
  // the window stays with its present target.
  messages.handle("core-connection:pair-and-select", async ({ window }, invitation, tunnelUrl) => {
    const target = await pair(invitation, tunnelUrl);
    await targets.select(target.id, window);
    return target;
  });
  // Asked only while the desktop serves the window: its own channels are served by the channel requests.
  messages.handle("core-target:channels", () => []);
  messages.handle("core-target:catalog-cache", ({ window }) => catalogs.of(window));

  // Each name in the table gets a handler that does nothing but refuse, with the table's key as
  // the error's text. So a changed key is a changed message for the person, and the prefix
  // CHAT_SUBMIT_REJECTED has to stay in front of its text.
  for (const [refusal, names] of Object.entries(refusals)) {
    for (const name of names) {
      // The error is made when a page asks; registering itself throws nothing.
      messages.handle(name, () => {
        throw new Error(refusal);
      });
    }
  }
}
