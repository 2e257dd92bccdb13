/** Reads a `plugin.json`. The first thing that is wrong with it is thrown, in words for its author. */
import { isRecord } from "@riziro/shared";
import { isPluginPermission, type PluginManifest, type PluginPermission } from "@riziro/shared/plugins";
import { readContributions } from "./contributions";
import { satisfiesEngineRange } from "./engine-range";
import { isContributionId, isPluginId, trimmed } from "./ids";
import { readPages } from "./pages";
import { readProviderScopes, readWorkspaceScopes } from "./scopes";

export { isContributionId, isPluginId, plain } from "./ids";
export { ICON_TYPES } from "./pages";
export { normalizeScopePrefix } from "./scopes";

export const MANIFEST_FILE = "plugin.json";
const SCHEMA_VERSION = 1;
/**
 * Three numbers, then an optional pre-release and build part: 1.0.0-beta.1 passes, 1.0 does not.
 */
const VERSION = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;

/**
 * Builds a new object from what was checked, so fields it does not know never reach the result.
 * The version of the program is needed only for engines.
 */
export function readManifest(value: unknown, applicationVersion: string): PluginManifest {
  if (!isRecord(value)) throw new Error(`${MANIFEST_FILE} 必须是 JSON 对象`);
  if (value.schemaVersion !== SCHEMA_VERSION) throw new Error(`仅支持 schemaVersion ${SCHEMA_VERSION}`);
  // Lower case comes before the check, so Com.Example.Plugin is taken as com.example.plugin. The
  // library later compares this form with the folder's name.
  const id = trimmed(value.id).toLowerCase();
  const name = trimmed(value.name);
  const version = trimmed(value.version);
  if (!isPluginId(id)) throw new Error("插件 id 必须是小写反向域名形式，例如 com.example.plugin");
  if (name === "" || name.length > 80) throw new Error("插件 name 不能为空且不能超过 80 个字符");
  if (!VERSION.test(version)) throw new Error("插件 version 必须是 semver，例如 1.0.0");
  // Only an absent field is skipped. One that is null goes to its reader like any other value; for
  // permissions, that means it is refused.
  const workspaceScopes = value.workspaceScopes === undefined ? undefined : readWorkspaceScopes(value.workspaceScopes);
  const providerScopes = value.providerScopes === undefined ? undefined : readProviderScopes(value.providerScopes);
  const permissions = value.permissions === undefined ? undefined : readPermissions(value.permissions);
  const { contributes } = value;
  if (!isRecord(contributes)) throw new Error("contributes 必须是对象");
  const pages = contributes.pages === undefined ? undefined : readPages(contributes.pages);
  // Comes after pages and permissions because it looks things up in both. Without pages the list
  // is empty, so any tool or message action fails for want of its page.
  const { network, tools, messageActions } = readContributions(
    { contributes, network: value.network },
    pages ?? [],
    permissions ?? [],
  );
  const policies =
    contributes.modelRoutingPolicies === undefined ? undefined : readPolicies(contributes.modelRoutingPolicies);
  // Empty lists do not count. Tools and message actions are not asked about, as each needs a page
  // anyway.
  if (!pages?.length && !policies?.length) throw new Error("插件至少需要贡献一个页面或一项宿主能力");
  const engines = value.engines === undefined ? undefined : readEngines(value.engines, applicationVersion);
  const homepage = value.homepage === undefined ? undefined : readHomepage(value.homepage);
  const description = readText(value.description, 500);
  const publisher = readText(value.publisher, 100);

  // Optional fields that are undefined or an empty text are left out altogether. An empty list is
  // kept, since it was written down.
  return {
    schemaVersion: SCHEMA_VERSION,
    id,
    name,
    version,
    ...(description && { description }),
    ...(publisher && { publisher }),
    ...(homepage && { homepage }),
    ...(engines && { engines }),
    ...(network && { network }),
    ...(permissions && { permissions }),
    ...(workspaceScopes && { workspaceScopes }),
    ...(providerScopes && { providerScopes }),
    contributes: {
      ...(tools && { tools }),
      ...(messageActions && { messageActions }),
      ...(pages && { pages }),
      ...(policies && { modelRoutingPolicies: policies }),
    },
  };
}

/** What is too long is cut: it is only read. */
const readText = (value: unknown, longest: number): string => trimmed(value).slice(0, longest);

/**
 * One unknown permission refuses the whole manifest; one named twice is kept once.
 */
function readPermissions(value: unknown): PluginPermission[] {
  if (!Array.isArray(value)) throw new Error("permissions 必须是数组");
  if (!value.every(isPluginPermission)) throw new Error("permissions 包含当前 Riziro 不支持的权限");
  return [...new Set(value)];
}

/**
 * Takes over only id and kind; whatever else a policy holds is dropped.
 */
function readPolicies(value: unknown): { id: string; kind: "model-routing.rules.v1" }[] {
  if (!Array.isArray(value)) throw new Error("modelRoutingPolicies 必须是数组");
  return value.map((policy: unknown, index) => {
    if (!isRecord(policy)) throw new Error(`modelRoutingPolicies[${index}] 必须是对象`);
    const id = trimmed(policy.id);
    if (!isContributionId(id)) throw new Error(`模型路由策略 id 非法：${id || "(empty)"}`);
    if (policy.kind !== "model-routing.rules.v1") throw new Error(`模型路由策略 ${id} 的 kind 不受支持`);
    return { id, kind: policy.kind };
  });
}

/**
 * Anything but an object with a text in it ends as an empty range and the same message. A range
 * that is badly written throws inside satisfiesEngineRange, one that is merely not met throws
 * here. With ">=1.2.0 <2.0.0", 1.5.0 passes and 2.0.0 is refused.
 */
function readEngines(value: unknown, applicationVersion: string): { riziro: string } {
  const range = isRecord(value) ? trimmed(value.riziro) : "";
  if (range === "") throw new Error("engines.riziro 必须是版本范围字符串");
  if (!satisfiesEngineRange(range, applicationVersion)) {
    throw new Error(`插件不支持当前 Riziro 版本 ${applicationVersion}（要求 ${range}）`);
  }
  return { riziro: range };
}

/**
 * A text over 300 characters is not parsed and gets the same message as an invalid one. What is
 * returned is the author's own text, trimmed, not the form the parser gives it.
 */
function readHomepage(value: unknown): string {
  const text = trimmed(value);
  const url = text.length <= 300 ? URL.parse(text) : null;
  if (!url) throw new Error("homepage 必须是有效的 HTTPS URL");
  if (url.protocol !== "https:") throw new Error("homepage 必须使用 HTTPS");
  return text;
}
