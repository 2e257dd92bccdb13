import { assertMaintainable, readMaintenanceRequest } from "@riziro/shared/automations";
import { messageCatalog } from "@riziro/shared/messages";
import type { DesktopAnswers } from "./answered-by-owner";
import { askCore } from "./ask-core";
import type { CoreTargets } from "./selection";

/** With the answer comes the connection that it belongs to: what the person decides later is only for that one. */
export function createAutomationMaintenance(targets: CoreTargets): DesktopAnswers {
  const name = "automation:maintenance";
  return {
    async [name]({ window }, given) {
      const { generation: coreGeneration } = targets.selection(window.id);
      const request = readMaintenanceRequest(given, coreGeneration);
      assertMaintainable(request);
      const asking = { name, service: messageCatalog[name].core!, args: [request], windowId: window.id } as const;
      return { result: await askCore(targets, asking), coreGeneration };
    },
  };
}
