/*
 * Lets a conversation hand the choice of its model to a plugin. The hook loads the routing stored
 * under a key, follows its changes and joins it with the plugins that contribute routing policies.
 * Its result feeds both the mark on the model button and the select, which sends a choice to the
 * host; the local state changes only through what the hook takes in.
 */
import type { PluginListEntry, PluginRouting } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import { useAction } from "../../lib/use-action";
import { pluginsAtWorkAtom } from "../../state/plugins/plugins";
import { Select } from "../../ui/select";

interface RoutingChoice {
  key: string;
  /** Those that may choose models, and the one that the conversation follows. */
  routers: readonly PluginListEntry[];
  state: PluginRouting;
  followed: PluginListEntry | undefined;
}

const offersRules = ({ manifest }: PluginListEntry) => (manifest.contributes.modelRoutingPolicies ?? []).length > 0;
/**
 * Contributing policies is not enough: the plugin must also be enabled and hold the permission to
 * write rules.
 */
const mayRoute = ({ enabled, grantedPermissions }: PluginListEntry) =>
  enabled && grantedPermissions.includes("modelRouting.rules.write");

/** `key` is "chat:" or "agent:" with the id behind it. Undefined where no plugin can choose models. */
export function usePluginRouting(key: string): RoutingChoice | undefined {
  const offering = useAtomValue(pluginsAtWorkAtom).filter(offersRules);
  const isOffered = offering.length > 0;
  const [known, setKnown] = useState<{ key: string; state: PluginRouting }>();
  useEffect(() => {
    if (!isOffered) return undefined;
    return followHost<PluginRouting>({
      name: "插件路由",
      load: () => desktopAPI.getPluginRouting(key),
      // Changes for other conversations arrive here too and are skipped by their key.
      subscribe: (take) => desktopAPI.onPluginRoutingChanged((change) => change.key === key && take(change.state)),
      take: (state) => setKnown({ key, state }),
    });
  }, [key, isOffered]);
  // After a switch of key the state of the previous one is still held; comparing the keys keeps it
  // from showing under the new one.
  if (!isOffered || known?.key !== key) return undefined;
  const { state } = known;
  const followed = offering.find(({ manifest }) => manifest.id === state.pluginId);
  // The followed plugin stays listed even when it may no longer route, so the select can still
  // show it as the current value.
  const routers = offering.filter((plugin) => plugin === followed || mayRoute(plugin));
  return routers.length > 0 ? { key, routers, state, followed } : undefined;
}

/**
 * Stands in the select for following no plugin; the host is sent null for it.
 */
const BY_HAND = "by-hand";

/** The plugin that the conversation follows, beside the model that the person has chosen. */
export function FollowedPlugin({ plugin }: { plugin: PluginListEntry }) {
  const canRoute = mayRoute(plugin);
  return (
    <span className={`one-line min-w-0 shrink-[4] trimmed ${canRoute ? "text-primary" : "text-warning"}`}>
      · {canRoute ? plugin.manifest.name : "插件不可用"}
    </span>
  );
}

export function PluginRoutingControl({ choice }: { choice: RoutingChoice }) {
  const { key, routers, state, followed } = choice;
  const follow = useAction("没能更改由谁选择模型", (id: string) =>
    desktopAPI.setPluginRouting(key, id === BY_HAND ? null : id),
  );
  function describe(plugin: PluginListEntry): string {
    if (!mayRoute(plugin)) return "它已停用或没有授权，现在用上面选中的模型";
    return state.lastDecision ? `上次：${state.lastDecision.reason}` : "它没有合适的模型时，用上面选中的";
  }
  return (
    <div className="shrink-0 border-t border-border px-3 pt-2 pb-3">
      <Select
        label="由谁选择模型"
        description={followed && describe(followed)}
        options={[
          { value: BY_HAND, label: "手动选择" },
          ...routers.map((plugin) => ({
            value: plugin.manifest.id,
            label: plugin.manifest.name,
            disabled: !mayRoute(plugin),
          })),
        ]}
        value={followed?.manifest.id ?? BY_HAND}
        isBusy={follow.isBusy}
        onChange={follow.run}
      />
    </div>
  );
}
