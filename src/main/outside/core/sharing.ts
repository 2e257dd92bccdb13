/** Lets others work with the Core on this machine. */
import { isInvitationDuration, writeInvitationLink, type CoreInvitation, type CoreSharing } from "@riziro/shared/core";
import type { CoreTargetManager } from "./targets";

const NOBODY = { isPossible: false, isEnabled: false, bindings: [] };

export function createSharing({
  localClient,
  canStartLocal,
}: Pick<CoreTargetManager, "localClient" | "canStartLocal">) {
  function ask(operation: string, ...args: readonly unknown[]): Promise<unknown> {
    const client = localClient();
    if (!client) throw new Error("这台电脑上没有正在运行的内核，不能共享");
    return client.ask({ route: "operation", id: "sharing", body: { operation, args } });
  }
  return {
    state: async (): Promise<CoreSharing> =>
      localClient() ? ((await ask("state")) as CoreSharing) : { ...NOBODY, canStart: canStartLocal() },
    setEnabled: async (isEnabled: boolean) => (await ask("setEnabled", isEnabled)) as CoreSharing,
    revoke: async (bindingId: string) => (await ask("revoke", bindingId)) as CoreSharing,
    async invite(ttlSeconds?: number, bindingTtlSeconds?: number): Promise<{ url: string; expiresAt: number }> {
      if (ttlSeconds != null && !isInvitationDuration(ttlSeconds)) throw new Error("邀请时长无效");
      if (bindingTtlSeconds != null && !isInvitationDuration(bindingTtlSeconds)) throw new Error("连接期限无效");
      const invitation = (await ask("createInvitation", ttlSeconds, bindingTtlSeconds)) as CoreInvitation;
      if (invitation.endpoints.length === 0) throw new Error("未发现局域网地址，请连接网络后重试");
      return { url: writeInvitationLink(invitation), expiresAt: invitation.expiresAt };
    },
  };
}
