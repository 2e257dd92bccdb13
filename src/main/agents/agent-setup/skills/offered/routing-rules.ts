/** When a Skill is recommended unasked, and what a turn must have for it. */
import { join } from "node:path";
import { isRecord } from "@riziro/shared";
import { isToolGroupId } from "@riziro/shared/product-tools";
import type { SkillRoutingHints } from "@riziro/shared/skills";
import { errorCode } from "@riziro/storage/files";
import { readWithin } from "./skill-text";

export type SkillRoutingRules = Readonly<SkillRoutingHints>;

/** Where older Skills keep their rules. Newer ones have them in their card. */
export const ROUTING_FILE = "riziro-routing.json";

const needs = ["requiredTools", "requiredMcpServers", "requiredToolGroups"] as const;
const lists = ["keywords", "excludeKeywords", ...needs] as const;

export function validateSkillRoutingRules(value: unknown): SkillRoutingRules {
  if (!isRecord(value)) throw new Error("路由配置应为对象");
  const { implicit } = value;
  if (implicit !== undefined && typeof implicit !== "boolean") throw new Error("路由配置 implicit 应为布尔值");
  const rules: SkillRoutingHints = implicit === undefined ? {} : { implicit };
  for (const name of lists) if (value[name] !== undefined) rules[name] = listOf(value[name]);
  if (rules.requiredToolGroups?.some((id) => !isToolGroupId(id))) throw new Error("未知能力组");
  return Object.freeze(rules);
}

function listOf(value: unknown): readonly string[] {
  const isUsable = (item: unknown): item is string =>
    typeof item === "string" && item.length <= 160 && item.trim() !== "";
  if (!Array.isArray(value) || value.length > 100 || !value.every(isUsable)) throw new Error("路由配置数组无效");
  return Object.freeze([...new Set(value.map((item) => item.trim()))]);
}

/** What is said later holds, but a need never goes away. */
export function combineRoutingRules(...parts: readonly SkillRoutingRules[]): SkillRoutingRules {
  const combined: SkillRoutingHints = {};
  for (const part of parts) {
    const before = { ...combined };
    for (const [name, value] of Object.entries(part))
      if (value !== undefined) Object.assign(combined, { [name]: value });
    for (const name of needs) {
      if (before[name] && part[name]) combined[name] = [...new Set([...before[name], ...part[name]])];
    }
  }
  return Object.freeze(combined);
}

/** Empty without the file. Throws when it is there and cannot be used. */
export async function readRoutingFile(folder: string): Promise<SkillRoutingRules> {
  try {
    return validateSkillRoutingRules(JSON.parse(await readWithin(folder, join(folder, ROUTING_FILE), 256 * 1024)));
  } catch (error) {
    if (errorCode(error) === "ENOENT") return {};
    throw error;
  }
}
