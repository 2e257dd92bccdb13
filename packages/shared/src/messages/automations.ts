import { push, request } from "./row";
import type {
  Automation,
  AutomationCreateInput,
  AutomationMaintenanceRequest,
  AutomationRecommendation,
  AutomationUpdate,
} from "./types/automation";

/** Tasks that agents do at set times, and suggestions for more of them. */
export const automationMessages = {
  "automation:maintenance": request<
    [input: AutomationMaintenanceRequest],
    { result: unknown; coreGeneration?: number }
  >()
    .servedByCore("automation-maintenance")
    .as("automationMaintenance"),
  "automation:list": request<[], Automation[]>()
    .servedByCore("automation", undefined, { answers: "automation" })
    .as("listAutomations"),
  "automation:create": request<[input: AutomationCreateInput], Automation>()
    .servedByCore("automation", undefined, { answers: "automation" })
    .as("createAutomation"),
  "automation:update": request<[input: AutomationUpdate], Automation | null>()
    .servedByCore("automation", undefined, { answers: "automation" })
    .as("updateAutomation"),
  "automation:delete": request<[id: string], boolean>().servedByCore("automation").as("deleteAutomation"),
  "automation:toggle": request<[id: string, active: boolean], Automation | null>()
    .servedByCore("automation", undefined, { answers: "automation" })
    .as("toggleAutomation"),
  "automation:run-now": request<[id: string], void>().servedByCore("automation").as("runAutomationNow"),
  "automation:changed": push().servedByCore("automation").as("onAutomationChanged"),

  "recommendation:refresh": request<[], AutomationRecommendation[]>()
    .servedByCore("automation")
    .as("refreshRecommendations"),
  "recommendation:feedback": request<
    [input: { id: string; status: "accepted" | "dismissed" | "snoozed" }],
    AutomationRecommendation
  >()
    .servedByCore("automation")
    .as("respondToRecommendation"),
  "recommendation:changed": push().servedByCore("automation").as("onRecommendationsChanged"),
};
