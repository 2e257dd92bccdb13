import type { ShownMcpConfig, ShownMcpEntry } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { capabilityRevisionAtom } from "../../state";
import { useTeamNote } from "../sharing";
import type { StoredServer } from "./server-form";

const only = (server: StoredServer | undefined): ShownMcpConfig => ({
  servers: server ? { [server.name]: server.entry } : {},
});

/** What can be done with the servers of one workspace. Each names only the server that it changes, as it was seen. */
export function useServerChanges(workspaceSlug: string, onDeleted: () => void) {
  const tellOthers = useSetAtom(capabilityRevisionAtom);
  const noteForTeam = useTeamNote(workspaceSlug);

  async function store(before: StoredServer | undefined, after: StoredServer | undefined): Promise<void> {
    await desktopAPI.saveWorkspaceMcpConfig(workspaceSlug, only(after), only(before));
    tellOthers((count) => count + 1);
    if (before && after && before.entry.enabled !== after.entry.enabled) noteForTeam(after.name, after.entry.enabled);
  }
  const toggling = useAction(
    "切换 MCP 状态失败",
    (server: StoredServer, enabled: boolean) =>
      store(server, { name: server.name, entry: { ...server.entry, enabled } }),
    ({ name }) => name,
  );
  const deleting = useAction("删除 MCP 服务器失败", async (server: StoredServer) => {
    if (server.entry.isBuiltin) return;
    await store(server, undefined);
    onDeleted();
    toast.success(`已删除 MCP 服务器：${server.name}`);
  });
  return {
    save: (before: StoredServer | undefined, name: string, entry: ShownMcpEntry) => store(before, { name, entry }),
    toggle: toggling.run,
    isToggling: toggling.isBusyWith,
    remove: deleting.run,
    isDeleting: deleting.isBusy,
  };
}
