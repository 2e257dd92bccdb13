import type { ProxySettings } from "@riziro/shared/messages";
import { useRef, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { useHostData } from "../../lib/use-host-data";
import { SettingGroup } from "../../ui/setting-group";
import { SkeletonRows } from "../../ui/skeleton";
import { StatusNotice } from "../../ui/status-notice";
import { ProxyForm } from "./proxy-form";
import { ProxyTest } from "./proxy-test";

export function ProxyTab() {
  const { value, failure, isLoading, reload, show } = useHostData("代理设置", desktopAPI.getProxySettings);
  const lastSave = useRef(Promise.resolve());
  const [revision, setRevision] = useState(0);

  async function save(changes: Partial<ProxySettings>) {
    try {
      await desktopAPI.updateProxySettings(changes);
    } catch (error) {
      toast.error("代理设置没能保存", { description: failureText(error) });
    }
    // What is in force now, without the password that may have been in the address.
    reload();
  }
  function change(settings: ProxySettings, changes: Partial<ProxySettings>) {
    setRevision((count) => count + 1);
    show({ ...settings, ...changes });
    lastSave.current = save(changes);
  }

  if (value && !failure) {
    const test = <ProxyTest revision={revision} whenSaved={() => lastSave.current} />;
    return <ProxyForm settings={value} onChange={(changes) => change(value, changes)} test={test} />;
  }
  return (
    <SettingGroup>
      {failure ? <StatusNotice isLoading={isLoading} message={failure} onRetry={reload} /> : <SkeletonRows count={2} />}
    </SettingGroup>
  );
}
