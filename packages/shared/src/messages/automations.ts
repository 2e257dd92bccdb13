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
  >().as("automationMaintenance"),
  "automation:list": request<[], Automation[]>().as("listAutomations"),
  "automation:create": request<[input: AutomationCreateInput], Automation>().as("createAutomation"),
  "automation:update": request<[input: AutomationUpdate], Automation | null>().as("updateAutomation"),
  "automation:delete": request<[id: string], boolean>().as("deleteAutomation"),
  "automation:toggle": request<[id: string, active: boolean], Automation | null>().as("toggleAutomation"),
  "automation:run-now": request<[id: string], void>().as("runAutomationNow"),
  "automation:changed": push().as("onAutomationChanged"),

  "recommendation:list": request<[], AutomationRecommendation[]>().as("listRecommendations"),
  "recommendation:refresh": request<[], AutomationRecommendation[]>().as("refreshRecommendations"),
  "recommendation:feedback": request<
    [input: { id: string; status: "accepted" | "dismissed" | "snoozed" }],
    AutomationRecommendation
  >().as("respondToRecommendation"),
  "recommendation:changed": push().as("onRecommendationsChanged"),
};
