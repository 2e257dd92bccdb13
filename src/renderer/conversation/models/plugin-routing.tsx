import type { PluginListEntry, PluginRouting } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import { useAction } from "../../lib/use-action";
import { isOwnedByCore } from "../../state/core-target/core-rules";
import { coreTargetStateAtom } from "../../state/core-target/core-target-atoms";
import { pluginsAtom } from "../../state/plugins/plugins";
import { Select } from "../../ui/select";

export interface RoutingChoice {
  key: string;
  /** Those that may choose models. */
  routers: readonly PluginListEntry[];
  state: PluginRouting;
  /** Whom the conversation follows. */
  followed: PluginListEntry | undefined;
}

const mayRoute = ({ enabled, manifest, grantedPermissions }: PluginListEntry) =>
  enabled &&
  (manifest.contributes.modelRoutingPolicies ?? []).length > 0 &&
  grantedPermissions.includes("modelRouting.rules.write");

/** `key` is "chat:" or "agent:" with the id behind it. Undefined where no plugin can choose models. */
export function usePluginRouting(key: string): RoutingChoice | undefined {
  const routers = (useAtomValue(pluginsAtom) ?? []).filter(mayRoute);
  // A Core asks the models itself, and knows nothing of the plugins here.
  const isElsewhere = isOwnedByCore(useAtomValue(coreTargetStateAtom));
  const canRoute = routers.length > 0 && !isElsewhere;
  const [known, setKnown] = useState<{ key: string; state: PluginRouting }>();
  useEffect(() => {
    if (!canRoute) return undefined;
    return followHost<PluginRouting>({
      name: "插件路由",
      load: () => desktopAPI.getPluginRouting(key),
      subscribe: (take) => desktopAPI.onPluginRoutingChanged((change) => change.key === key && take(change.state)),
      take: (state) => setKnown({ key, state }),
    });
  }, [key, canRoute]);
  if (!canRoute || known?.key !== key) return undefined;
  const { state } = known;
  return { key, routers, state, followed: routers.find(({ manifest }) => manifest.id === state.pluginId) };
}

const BY_HAND = "by-hand";

export function PluginRoutingControl({ choice }: { choice: RoutingChoice }) {
  const { key, routers, state, followed } = choice;
  const follow = useAction("没能更改由谁选择模型", (id: string) =>
    desktopAPI.setPluginRouting(key, id === BY_HAND ? null : id),
  );
  return (
    <div className="shrink-0 border-t border-border px-3 pt-2 pb-3">
      <Select
        label="由谁选择模型"
        description={
          followed && (state.lastDecision ? `上次：${state.lastDecision.reason}` : "它没有合适的模型时，用上面选中的")
        }
        options={[
          { value: BY_HAND, label: "手动选择" },
          ...routers.map(({ manifest: { id, name } }) => ({ value: id, label: name })),
        ]}
        value={followed?.manifest.id ?? BY_HAND}
        isBusy={follow.isBusy}
        onChange={follow.run}
      />
    </div>
  );
}
