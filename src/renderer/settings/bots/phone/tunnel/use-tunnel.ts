import type { TunnelSettings, TunnelStatus } from "@riziro/shared/messages";
import { useEffect, useState } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useAction } from "../../../../lib/use-action";
import { useHostData } from "../../../../lib/use-host-data";

const POLL_MS = 3000;

const readStatus = () => desktopAPI.remoteFrp("status") as Promise<TunnelStatus>;

const untouched = {
  ...{ serverAddr: "", serverPort: 7000, remotePort: 17_340, authToken: "", serverVersion: "", publicUrl: "" },
  ...{ startOnLaunch: false, trustedCaFile: "", publicMode: "pinned" as const },
};

export type Tunnel = ReturnType<typeof useTunnel>;

/** The tunnel as the host tells it, and what the person has changed since and not prepared yet. */
export function useTunnel() {
  const { value: status, failure, isLoading, reload, show } = useHostData("远程隧道", readStatus);
  const [draft, setDraft] = useState<Partial<TunnelSettings>>({});
  /** The server has to learn what was changed here. */
  const [isServerBehind, setIsServerBehind] = useState(false);
  const settings: TunnelSettings = { ...untouched, ...status?.config, ...draft };

  // It can end by itself.
  useEffect(() => {
    const timer = setInterval(reload, POLL_MS);
    return () => clearInterval(timer);
  }, [reload]);

  async function perform(action: string, input?: unknown): Promise<void> {
    const answer = await desktopAPI.remoteFrp(action, input);
    if (action === "regenerate" || action === "rollback") setIsServerBehind(true);
    if (action === "deployment-instructions" || (action === "export" && answer)) setIsServerBehind(false);
    if (action === "export" && answer) toast.success(`已导出到 ${answer as string}`);
    else if (typeof answer === "string") toast.success(answer);
    else if (answer) show(answer as TunnelStatus);
  }
  const act = useAction("没能完成", perform);

  /** Everything on this computer: keys, settings and the program, in the version that the server is to have. */
  const prepare = useAction("没能准备好", async (changes: Partial<TunnelSettings> = {}) => {
    let serverVersion = changes.serverVersion ?? settings.serverVersion;
    if (!serverVersion) {
      serverVersion = ((await desktopAPI.remoteFrp("check")) as TunnelStatus).recommendedVersion ?? "";
    }
    const prepared = (await desktopAPI.remoteFrp("generate", {
      ...settings,
      ...changes,
      serverVersion,
    })) as TunnelStatus;
    setDraft({});
    setIsServerBehind(true);
    if (prepared.installedVersion !== serverVersion) await desktopAPI.remoteFrp("install", serverVersion);
    show(await readStatus());
    toast.success("已准备好，下一步在服务器上运行部署指令");
  });

  return {
    ...{ status, failure, isLoading, reload, settings, isServerBehind, perform, act, prepare },
    isBusy: act.isBusy || prepare.isBusy,
    change: (changes: Partial<TunnelSettings>) => setDraft({ ...draft, ...changes }),
    /** What has been changed has to be prepared first. */
    isReady:
      Object.keys(draft).length === 0 &&
      status?.readiness === "tunnel_ready" &&
      status.installedVersion === status.config?.serverVersion,
  };
}
