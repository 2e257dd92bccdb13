/** Moves the rules of older Skills from their own file into the card, where people see and edit them. */
import { existsSync, readFileSync, rmSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { atomicWriteFileSync } from "@riziro/storage/files";
import { patchSkillManifest, readSkillManifest } from "@riziro/storage/skills";
import { withoutAbsent } from "@riziro/shared";
import { skillManifestToRoutingHints } from "@riziro/shared/skills";
import { combineRoutingRules, readRoutingFile, ROUTING_FILE, type SkillRoutingRules } from "./routing-rules";

/** "kept": its content is not valid, or the card could not take it up unchanged. It goes on being read. */
export async function migrateRoutingSidecar(folder: string): Promise<"none" | "kept" | "migrated"> {
  if (!existsSync(join(folder, ROUTING_FILE))) return "none";
  const { manifest, issues, present } = readSkillManifest(folder);
  if (issues.some(({ severity }) => severity === "error") || (present && !manifest)) return "kept";
  const ofCard = skillManifestToRoutingHints(manifest);
  const cardPath = join(folder, "SKILL.json");
  // `undefined` stands for "there was no card" and tells the rollback below to delete a newly made
  // card instead of restoring text.
  const before = present ? readFileSync(cardPath, "utf8") : undefined;
  try {
    // The card comes last, so its keywords win, while needs from both are joined: a file with 周会
    // and Read beside a card with 例会 and Bash gives 例会, and Read plus Bash. An unusable rules file
    // throws here and ends as "kept".
    const combined = combineRoutingRules(await readRoutingFile(folder), ofCard);
    patchSkillManifest(folder, patchOf(combined));
    // The card is read back from disk, so a rule that it did not take up shows as a difference and
    // undoes the patch.
    const after = skillManifestToRoutingHints(readSkillManifest(folder).manifest);
    if (!isDeepStrictEqual(combineRoutingRules(after), combined)) throw new Error("the rules would change");
  } catch {
    // `force` matters because the failure may have come before any card was written.
    if (before === undefined) rmSync(cardPath, { force: true });
    else atomicWriteFileSync(cardPath, before);
    return "kept";
  }
  // The old file goes last, once the card is known to give the same rules; a failure before this
  // point leaves them readable where they were.
  await rm(join(folder, ROUTING_FILE));
  return "migrated";
}

function patchOf({ keywords, excludeKeywords, implicit, ...needs }: SkillRoutingRules) {
  const { requiredTools: tools, requiredMcpServers: mcpServers, requiredToolGroups: toolGroups } = needs;
  return {
    triggers: withoutAbsent({ keywords, excludeKeywords }),
    policy: withoutAbsent({ implicit }),
    dependencies: withoutAbsent({ tools, mcpServers, toolGroups }),
  };
}

export async function migrateRoutingSidecars(folders: readonly string[]): Promise<void> {
  for (const folder of folders) {
    const outcome = await migrateRoutingSidecar(folder);
    if (outcome === "migrated") console.info(`[全局 Skill] 路由侧车已迁入 SKILL.json: ${folder}`);
    if (outcome === "kept") {
      console.warn(`[全局 Skill] 路由侧车未迁移（内容无效或清单损坏），继续兼容读取: ${folder}`);
    }
  }
}
