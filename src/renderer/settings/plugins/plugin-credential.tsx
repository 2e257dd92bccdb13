import type { PluginCredentialDeclaration } from "@riziro/shared/plugins";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { Button } from "../../ui/button";
import { SecretInput } from "../../ui/secret-input";

interface PluginCredentialProps {
  pluginId: string;
  credential: PluginCredentialDeclaration;
  isEntered: boolean;
}

/** A secret for one of the plugin's services. What is stored never comes back. */
export function PluginCredential({ pluginId, credential, isEntered }: PluginCredentialProps) {
  const { id, title, origin } = credential;
  const [secret, setSecret] = useState("");
  const { run: store, isBusy } = useAction("凭据保存失败", async (value: string | null) => {
    await desktopAPI.setPluginCredential(pluginId, id, value);
    if (value !== null) setSecret("");
    toast.success(value === null ? "凭据已移除" : "凭据已安全保存");
  });
  return (
    <SecretInput
      label={`${title} · ${origin}`}
      secretName={title}
      description={isEntered ? "已填写" : "还没有填写"}
      placeholder="输入或替换服务凭据"
      value={secret}
      onChange={setSecret}
      disabled={isBusy}
      beside={
        <>
          <Button isBusy={isBusy} disabled={secret === ""} onClick={() => store(secret)}>
            保存
          </Button>
          <Button disabled={isBusy} onClick={() => store(null)}>
            清除
          </Button>
        </>
      }
    />
  );
}
