/** What the person has allowed each plugin. It is what they saw, of the package they saw. */
import { createJsonDocument } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import {
  includesPermission,
  PLUGIN_PERMISSIONS,
  type PluginManifest,
  type PluginPermission,
  type PluginProviderScope,
  type PluginWorkspaceScope,
} from "@riziro/shared/plugins";
import type { PluginListEntry } from "@riziro/shared/messages";
import { PluginHostError } from "../operations/plugin-host-error";
import type { PackageContent, Plugin, PluginLibrary, PluginPackage } from "../packages";

/** All that a manifest can ask for. */
interface Asked {
  permissions: PluginPermission[];
  origins: string[];
  workspaceScopes: PluginWorkspaceScope[];
  providerScopes: PluginProviderScope[];
}

export interface Grant extends Asked {
  /** Of the package that the person saw, or has put in its place. Empty in a record of an earlier version. */
  content: string;
  revoked: boolean;
}

/** A plugin that may do what it was asked for, with all else that it may. */
export interface PermittedPlugin {
  plugin: Plugin;
  grant: Grant;
}

export type Grants = ReturnType<typeof createGrants>;

export function createGrants({ path, library }: { path: string; library: Pick<PluginLibrary, "find"> }) {
  const document = createJsonDocument<Record<string, Grant>>({
    path,
    initial: () => ({}),
    parse(stored) {
      if (!isRecord(stored)) throw new Error("不是插件授权");
      return Object.fromEntries(Object.entries(stored).map(([id, grant]) => [id, readGrant(grant)]));
    },
  });
  const grantOf = (id: string): Grant | undefined => document.read().value[id];
  const set = (id: string, grant: Grant) => document.write({ ...document.read().value, [id]: grant });

  /** What an earlier version has noted holds for the package that it left here, and from now on for no other. */
  function grantFor({ manifest: { id }, package: { content } }: Plugin): Grant | undefined {
    const grant = grantOf(id);
    if (!grant || grant.content) return grant;
    const settled = { ...grant, content };
    try {
      set(id, settled);
    } catch (error) {
      console.warn(`[插件] 授权记录还没有更新 (${id}):`, error);
    }
    return settled;
  }

  /** Why the person is to look at it, if at all. */
  function asksOf(plugin: Plugin): PluginListEntry["asks"] {
    const asked = askedBy(plugin.manifest);
    const grant = grantFor(plugin);
    if (!grant || grant.revoked) return isNothing(asked) ? undefined : "new";
    if (grant.content !== plugin.package.content) return "changed";
    return isWithin(asked, grant) ? undefined : "more";
  }

  function check(plugin: Plugin | undefined, permission: PluginPermission): PermittedPlugin {
    if (!plugin?.enabled) throw new PluginHostError("PLUGIN_DISABLED", "插件已停用或卸载");
    const grant = grantFor(plugin);
    if (grant?.revoked) throw new PluginHostError("PLUGIN_REVOKED", "插件授权已撤销");
    const isSeen = grant?.content === plugin.package.content;
    if (grant && isSeen && includesPermission(grant.permissions, permission)) return { plugin, grant };
    const label = PLUGIN_PERMISSIONS[permission];
    throw new PluginHostError("PLUGIN_PERMISSION_DENIED", `请在插件设置中授权：${label}`);
  }

  return {
    ofPlugin(plugin: Plugin): Pick<PluginListEntry, "grantedPermissions" | "revoked" | "asks"> {
      const grant = grantFor(plugin);
      const asks = asksOf(plugin);
      return {
        grantedPermissions: grant && !grant.revoked && asks !== "changed" ? grant.permissions : [],
        revoked: grant?.revoked === true,
        ...(asks && { asks }),
      };
    },

    /** The one gate before everything that a plugin does through the host. */
    permit: async (pluginId: string, permission: PluginPermission): Promise<PermittedPlugin> =>
      check(await library.find(pluginId), permission),
    /** As permit, for a plugin that has been read. */
    check,

    /** The person has allowed all that this package asks for. */
    allow({ manifest, package: { content } }: Plugin): void {
      set(manifest.id, { ...askedBy(manifest), content, revoked: false });
    },

    /** The person has put another version in its place: it may do what the one before might, until they allow it more. */
    replaced(before: PackageContent, { manifest, content }: PluginPackage): void {
      const grant = grantOf(manifest.id);
      if (grant && (!grant.content || grant.content === before.content)) set(manifest.id, { ...grant, content });
    },

    revoke(id: string): void {
      const grant = grantOf(id);
      if (grant) set(id, { ...grant, revoked: true });
    },

    forget(id: string): void {
      const { [id]: known, ...others } = document.read().value;
      if (known) document.write(others);
    },
  };
}

export function askedBy({ permissions, network, workspaceScopes, providerScopes }: PluginManifest): Asked {
  return {
    permissions: permissions ?? [],
    origins: network?.origins ?? [],
    workspaceScopes: workspaceScopes ?? [],
    providerScopes: providerScopes ?? [],
  };
}

/** Whoever only keeps something of its own needs nobody's leave. */
const isNothing = ({ permissions, ...others }: Asked): boolean =>
  permissions.every((permission) => permission === "pluginStorage") &&
  Object.values(others).every((list) => list.length === 0);

function isWithin(asked: Asked, grant: Asked): boolean {
  const lists = ["permissions", "origins", "workspaceScopes", "providerScopes"] as const;
  return lists.every((list) => {
    const granted = new Set(grant[list].map((entry) => JSON.stringify(entry)));
    return asked[list].every((entry) => granted.has(JSON.stringify(entry)));
  });
}

/** A record of another version lacks what the person was not shown then. */
function readGrant(stored: unknown): Grant {
  const grant = isRecord(stored) ? stored : {};
  const list = (name: keyof Asked) => (Array.isArray(grant[name]) ? grant[name] : []) as never[];
  return {
    permissions: list("permissions"),
    origins: list("origins"),
    workspaceScopes: list("workspaceScopes"),
    providerScopes: list("providerScopes"),
    content: typeof grant.content === "string" ? grant.content : "",
    revoked: grant.revoked === true,
  };
}
