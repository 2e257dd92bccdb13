/*
 * Checks the parts of a manifest that lean on other parts: tools and message actions, which name a
 * page, and the network, whose credentials name an origin. The zod schemas check each value by
 * itself, then readContributions compares them with the pages and permissions the caller has
 * already read. The first failure is thrown as one message, and fields that are absent stay
 * undefined.
 */
import type { PluginManifest, PluginPageContribution, PluginPermission } from "@riziro/shared/plugins";
import * as z from "zod";
import { isContributionId } from "./ids";

const MOST_PARAMETERS = 30;
/**
 * Trimmed before it is checked, so spaces around an id are dropped and do not make it invalid.
 */
const id = z.string().trim().refine(isContributionId, "贡献 id 只能包含字母、数字、- 和 _");
const title = z.string().trim().min(1).max(80);

const tool = z.object({
  id: id.refine((text) => text.length <= 34, "工具 id 不能超过 34 个字符"),
  title,
  description: z.string().trim().min(1).max(2000),
  pageId: id,
  parameters: z
    .record(
      z.string().regex(/^[A-Za-z][A-Za-z0-9_]{0,63}$/),
      z.object({
        type: z.enum(["string", "number", "boolean"]),
        description: z.string().max(500).optional(),
        required: z.boolean().optional(),
      }),
    )
    .refine((parameters) => Object.keys(parameters).length <= MOST_PARAMETERS, `工具参数最多 ${MOST_PARAMETERS} 个`),
});
const messageAction = z.object({ id, title, pageId: id });
const origin = z.string().max(300).refine(isExactOrigin, "网络权限必须声明精确 HTTPS origin");
/**
 * A credential's origin is checked only for length here. readContributions then demands that it
 * equals one of the origins, which makes it exact too.
 */
const network = z.object({
  origins: z.array(origin).max(20),
  credentials: z
    .array(
      z.object({
        id,
        title,
        origin: z.string().max(300),
        header: z.enum(["Authorization", "X-API-Key"]),
        scheme: z.enum(["bearer", "raw"]).optional(),
      }),
    )
    .max(10)
    .optional(),
});

/** Tools, actions on messages and what of the network it reaches. */
export function readContributions(
  manifest: { contributes: Record<string, unknown>; network?: unknown },
  pages: readonly PluginPageContribution[],
  permissions: readonly PluginPermission[],
): Pick<PluginManifest, "network"> & Pick<PluginManifest["contributes"], "tools" | "messageActions"> {
  const { contributes } = manifest;
  const tools = parse(z.array(tool).max(30).optional(), contributes.tools, "contributes.tools");
  const actions = parse(z.array(messageAction).max(20).optional(), contributes.messageActions, "messageActions");
  // Each list is checked by itself, so a tool and an action may share an id. Ids a, b, a give a
  // set of 2 for a list of 3 and are refused.
  for (const list of [tools ?? [], actions ?? []]) {
    if (new Set(list.map((each) => each.id)).size < list.length) throw new Error("插件贡献 id 不能重复");
    const lost = list.find(({ pageId }) => !pages.some((page) => page.id === pageId));
    if (lost) throw new Error(`插件贡献引用了不存在的页面：${lost.pageId}`);
  }
  const reached = parse(network.optional(), manifest.network, "network");
  const credentials = reached?.credentials ?? [];
  if (new Set(credentials.map((each) => each.id)).size < credentials.length) throw new Error("凭据 id 不能重复");
  if (credentials.some((each) => !reached!.origins.includes(each.origin))) {
    throw new Error("凭据只能绑定已声明的网络域名");
  }
  // An empty list asks for nothing and needs no permission; the same holds for origins below.
  if (tools?.length && !permissions.includes("agent.tools")) throw new Error("工具贡献需要 agent.tools 权限");
  if (reached?.origins.length && !permissions.includes("network.fetch")) {
    throw new Error("网络域名需要 network.fetch 权限");
  }
  return { network: reached, tools, messageActions: actions };
}

/**
 * Only the first issue is told. A missing title in the first tool is named as
 * contributes.tools.0.title.
 */
function parse<Value>(schema: z.ZodType<Value>, value: unknown, name: string): Value {
  const parsed = schema.safeParse(value);
  if (parsed.success) return parsed.data;
  const { path, message } = parsed.error.issues[0]!;
  // The words of our own rules say all; those of the library need the place.
  throw new Error(/\p{Script=Han}/u.test(message) ? message : `${[name, ...path].join(".")}：${message}`);
}

/**
 * Comparing with the parsed origin refuses whatever parsing would drop or rewrite: a path, a slash
 * at the end, capitals in the host, or port 443 written out.
 */
function isExactOrigin(text: string): boolean {
  const url = URL.parse(text);
  return url?.protocol === "https:" && !url.username && !url.password && !url.host.includes("*") && url.origin === text;
}
