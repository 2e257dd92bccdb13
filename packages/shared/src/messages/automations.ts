import { push, request } from "./row";
import type {
  Automation,
  AutomationCreateInput,
  AutomationMaintenanceRequest,
  AutomationRecommendation,
  AutomationStart,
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
  "automation:run-now": request<[id: string], AutomationStart>().servedByCore("automation").as("runAutomationNow"),
  "automation:changed": push().servedByCore("automation").as("onAutomationChanged"),

  /** Of whoever keeps the automations, this desktop looks through them and remembers what it has suggested. */
  "recommendation:refresh": request<[], AutomationRecommendation[]>().as("refreshRecommendations"),
  "recommendation:feedback": request<
    [input: { id: string; status: "accepted" | "dismissed" | "snoozed" }],
    AutomationRecommendation
  >().as("respondToRecommendation"),
  "recommendation:changed": push().as("onRecommendationsChanged"),
};
