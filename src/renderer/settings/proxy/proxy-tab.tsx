import type { ProxySettings } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { createLatestValueQueue } from "../../lib/latest-value-queue";
import { toast } from "../../lib/toast";
import { useHostData } from "../../lib/use-host-data";
import { SettingGroup } from "../../ui/setting-group";
import { SkeletonRows } from "../../ui/skeleton";
import { StatusNotice } from "../../ui/status-notice";
import { ProxyForm } from "./proxy-form";
import { ProxyTest } from "./proxy-test";

export function ProxyTab() {
  const { value, failure, isLoading, reload, show } = useHostData("代理设置", desktopAPI.getProxySettings);
  const [saves] = useState(() => createLatestValueQueue(desktopAPI.updateProxySettings));
  const [revision, setRevision] = useState(0);

  async function change(settings: ProxySettings) {
    setRevision((count) => count + 1);
    show(settings);
    saves.replace(settings);
    try {
      await saves.flush();
    } catch (error) {
      saves.cancel();
      toast.error("代理设置没能保存", { description: failureText(error) });
    }
    // What is in force now, without the password that may have been in the address.
    reload();
  }

  if (value && !failure) {
    const test = <ProxyTest revision={revision} whenSaved={saves.settle} />;
    return <ProxyForm settings={value} onChange={(settings) => void change(settings)} test={test} />;
  }
  return (
    <SettingGroup>
      {failure ? <StatusNotice isLoading={isLoading} message={failure} onRetry={reload} /> : <SkeletonRows count={2} />}
    </SettingGroup>
  );
}
