import type { DesktopRuntime } from "@riziro/desktop";
import type { SecretBox } from "@riziro/storage/secrets";
import type { AgentWorkspace, ShownMcpConfig } from "@riziro/shared/messages";

export interface LarkPorts {
  /** Where the server's credentials lie. */
  configPath: string;
  homeDir: string;
  secrets: SecretBox;
  windows: Pick<DesktopRuntime["messages"], "sendToAll">;
  /** As the person's own shell would start programs. */
  programEnvironment(): Promise<Readonly<Record<string, string | undefined>>>;
  listWorkspaces(): readonly Pick<AgentWorkspace, "slug">[];
  /** The servers of a workspace, through whoever runs its agents. */
  servers: {
    show(slug: string): Promise<ShownMcpConfig>;
    save(slug: string, config: ShownMcpConfig, seen: ShownMcpConfig): Promise<void>;
  };
}
