import { push, request } from "./row";

export const automationMessages = {
  "automation:maintenance": request<[input: unknown]>().as("automationMaintenance"),
  "automation:list": request().as("listAutomations"),
  "automation:create": request<[input: unknown]>().as("createAutomation"),
  "automation:update": request<[input: unknown]>().as("updateAutomation"),
  "automation:delete": request<[id: string]>().as("deleteAutomation"),
  "automation:toggle": request<[id: string, active: boolean]>().as("toggleAutomation"),
  "automation:run-now": request<[id: string]>().as("runAutomationNow"),
  "automation:changed": push().as("onAutomationChanged"),

  "recommendation:list": request().as("listRecommendations"),
  "recommendation:refresh": request().as("refreshRecommendations"),
  "recommendation:feedback": request<[input: unknown]>().as("respondToRecommendation"),
  "recommendation:changed": push().as("onRecommendationsChanged"),
};
