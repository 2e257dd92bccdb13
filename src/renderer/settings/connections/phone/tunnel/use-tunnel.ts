import type { TunnelAction, TunnelAnswers, TunnelSettings } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { toast } from "../../../../lib/toast";
import { useAction } from "../../../../lib/use-action";
import { useHostData } from "../../../../lib/use-host-data";

const ask = <Action extends TunnelAction>(action: Action, input?: unknown) =>
  desktopAPI.remoteFrp(action, input) as Promise<TunnelAnswers[Action]>;
const readStatus = () => ask("status");

const untouched = {
  serverAddr: "",
  serverPort: 7000,
  remotePort: 17_340,
  authToken: "",
  serverVersion: "",
  publicUrl: "",
  startOnLaunch: false,
  trustedCaFile: "",
  publicMode: "pinned" as const,
};

export type Tunnel = ReturnType<typeof useTunnel>;

/** The tunnel as the host tells it, and what the person has changed since and not prepared yet. */
export function useTunnel() {
  const { value: status, failure, isLoading, reload, show } = useHostData("远程隧道", readStatus, desktopAPI.remoteFrp);
  const [draft, setDraft] = useState<Partial<TunnelSettings>>({});
  /** The server has to learn what was changed here. */
  const [isServerBehind, setIsServerBehind] = useState(false);
  const settings: TunnelSettings = { ...untouched, ...status?.config, ...draft };

  async function perform(action: TunnelAction, input?: unknown): Promise<void> {
    const answer = await ask(action, input);
    if (action === "regenerate" || action === "rollback") setIsServerBehind(true);
    if (action === "deployment-instructions" || (action === "export" && answer)) setIsServerBehind(false);
    if (typeof answer === "string") toast.success(action === "export" ? `已导出到 ${answer}` : answer);
    else if (answer) show(answer);
  }
  const act = useAction("没能完成", perform);

  /** Everything on this computer: keys, settings and the program, in the version that the server is to have. */
  const prepare = useAction("没能准备好", async (changes: Partial<TunnelSettings> = {}) => {
    let serverVersion = changes.serverVersion ?? settings.serverVersion;
    if (!serverVersion) serverVersion = (await ask("check")).recommendedVersion ?? "";
    const prepared = await ask("generate", { ...settings, ...changes, serverVersion });
    setDraft({});
    setIsServerBehind(true);
    if (prepared.installedVersion !== serverVersion) await ask("install", serverVersion);
    show(await readStatus());
    toast.success("已准备好，下一步在服务器上运行部署指令");
  });

  return {
    status,
    failure,
    isLoading,
    reload,
    settings,
    isServerBehind,
    perform,
    act,
    prepare,
    isBusy: act.isBusy || prepare.isBusy,
    change: (changes: Partial<TunnelSettings>) => setDraft({ ...draft, ...changes }),
    /** What has been changed has to be prepared first. */
    isReady:
      Object.keys(draft).length === 0 &&
      status?.readiness === "tunnel_ready" &&
      status.installedVersion === status.config?.serverVersion,
  };
}
