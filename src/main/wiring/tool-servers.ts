import type { ToolServers } from "../agent-setup/tool-servers";
import { createClipboardTool } from "../agent-setup/tool-servers/clipboard";
import { createPptTools } from "../agent-setup/tool-servers/ppt-delivery";
import { createWebTools } from "../agent-setup/tool-servers/web";
import type { Base } from "./base";
import type { ChatArea } from "./chat";
import type { Services } from "./services";

/** The features that offer agents tools, a row each. */
export function wireToolServers(
  { desktop }: Base,
  { services, chat }: { services: Services; chat: ChatArea },
): ToolServers {
  return {
    // The Claude runtime brings its own.
    web: ({ runtime }) => (runtime === "pi" && chat.searchAccount().apiKey ? createWebTools(chat.webSearch) : []),
    "ppt-delivery": (turn) => (turn.policy.pptCapabilityActive ? createPptTools(services.documents, turn) : []),
    clipboard: () => [createClipboardTool(desktop)],
  };
}
