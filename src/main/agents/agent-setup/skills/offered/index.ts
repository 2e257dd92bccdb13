/** The Skills that one turn is offered, on any runtime. */
import { join } from "node:path";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import { createSkillHashes, type FolderLook } from "@riziro/storage/skills";
import type { AgentPresetPolicy } from "@riziro/shared/presets";
import { parseQuotedFileBlocks } from "@riziro/shared/quotes";
import { AGENT_RUNTIMES, type AgentRuntime } from "@riziro/shared/sessions";
import type { TurnCompanion } from "../../../runs";
import type { Skills } from "../interface";
import { buildSkillCatalogXml } from "./catalog";
import { skillNotice } from "./notice";
import { createSkillProjections } from "./projection";
import { resolveSkillReferences } from "./references";
import { readSkillFacts, type SkillFacts, type SkillPlace } from "./skill-facts";
import { evaluateProjectedSkills, type RunSkillSnapshot } from "./snapshot";

interface OfferedSkillsPorts extends Pick<Skills, "skillSetOf" | "runtimeFolderOf"> {
  /** How the tools of one of the person's servers are called in front. */
  callableServerName(name: string): string;
}

export interface TurnToEquip {
  sessionId: string;
  workspaceSlug: string | undefined;
  runtime: AgentRuntime;
  policy: AgentPresetPolicy;
  /** Beside those that every runtime has. */
  toolNames: readonly string[];
}

interface RoutedMessage {
  /** For the person: what they have named, and the agent does not get. */
  notice?: string | undefined;
  /**
   * Stands in front of the message; empty when there is nothing to say. A text that the conversation holds does not
   * come again, as long as the runtime remembers the conversation.
   */
  promptFor(isRemembered: boolean): Promise<string>;
}

export interface TurnSkills {
  /** For the system prompt of a runtime that offers no Skills by itself. */
  catalog: string;
  /** For one that does. */
  plugin?: AgentQueryRequest["skills"];
  route(message: string, mentionedSkills?: readonly string[]): Promise<RoutedMessage>;
}

export interface OfferedSkills {
  forTurn(turn: TurnToEquip): Promise<TurnSkills>;
  /** Hears when a conversation is summed up. The texts of its Skills go with what was said. */
  companion: TurnCompanion;
}

/** On every runtime, under these names. */
const BASIC_TOOLS = ["Read", "Write", "Edit", "Glob", "Grep", "Bash", "AskUserQuestion"];

export function createOfferedSkills(ports: OfferedSkillsPorts): OfferedSkills {
  const { skillSetOf, runtimeFolderOf, callableServerName } = ports;
  const hashOf = createSkillHashes();
  const projections = createSkillProjections();
  /** By folder, for as long as nothing in it changes. */
  const known = new Map<string, { hash: string; facts: SkillFacts }>();

  /** Of each session, the files of Skills whose text its conversation holds. */
  const heldIn = new Map<string, ReadonlySet<string>>();

  async function look(place: SkillPlace, found?: FolderLook, allowed?: string) {
    const hash = await hashOf(place.path, found);
    const before = known.get(place.path);
    const isKnown = hash !== undefined && before?.hash === hash;
    const facts = isKnown ? before.facts : await readSkillFacts(place);
    // It has changed since the person was asked, or while it was read.
    const hasChanged =
      allowed !== undefined && (allowed !== hash || (!isKnown && allowed !== (await hashOf(place.path))));
    // The copy of one that cannot be read whole would fail, and take the other Skills of the turn with it.
    if (!hash || hasChanged) return { hash: "", facts: { ...facts, fault: "unreadable" as const } };
    known.set(place.path, { hash, facts });
    return { hash, facts };
  }

  async function snapshotOf({ workspaceSlug, policy, toolNames }: TurnToEquip) {
    if (!workspaceSlug) return undefined;
    const { skills: entries, looks, allowed } = await skillSetOf(workspaceSlug);
    const looked = await Promise.all(
      entries.map(({ slug, path }) => look({ slug, path }, looks?.get(path), allowed?.get(path))),
    );
    const found = evaluateProjectedSkills(
      looked.map(({ facts }) => facts),
      { policy, toolNames: [...BASIC_TOOLS, ...toolNames], callableServerName },
    );
    const usable = found.skills.flatMap((skill, place) => {
      const entry = entries[place]!;
      return skill.blocked ? [] : { skill, entry, hash: looked[place]!.hash, isOfProject: allowed?.has(entry.path) };
    });
    if (usable.length === 0) return { snapshot: found };
    const folder = await projections.ensure(runtimeFolderOf(workspaceSlug), usable);
    const rootPath = join(folder, "skills");
    const skills = found.skills.map((skill) => ({
      ...skill,
      rootPath,
      filePath: join(rootPath, skill.slug, "SKILL.md"),
    }));
    return { snapshot: { ...found, skills }, pluginPath: folder };
  }

  return {
    async forTurn(turn) {
      let failure: string | undefined;
      const { snapshot = NOTHING, pluginPath } =
        (await snapshotOf(turn).catch((error: unknown) => {
          console.error("[Agent Runtime] Skill 目录构建失败，本轮不注入 catalog:", error);
          failure = `这一轮没有加载任何 Skill：${(error as Error).message}`;
        })) ?? {};
      const isNative = AGENT_RUNTIMES[turn.runtime].offersSkills;
      return {
        catalog: isNative ? "" : buildSkillCatalogXml(snapshot),
        plugin: isNative && pluginPath ? { pluginPath, slugs: snapshot.allowedSlugs } : undefined,
        async route(message, mentionedSkills) {
          const userMessage = requestIn(message);
          const resolve = (held: ReadonlySet<string>) =>
            resolveSkillReferences(snapshot, { userMessage, mentionedSkills, held });
          const before = heldIn.get(turn.sessionId) ?? NONE;
          const routed = await resolve(before);
          const { prompt, selected, hints, diagnostics } = routed;
          if (prompt) console.info(`[Skill 路由] ${JSON.stringify({ selected, hints, diagnostics })}`);
          return {
            notice: failure ?? skillNotice(diagnostics, snapshot),
            async promptFor(isRemembered) {
              const { prompt, bodies } = isRemembered || before.size === 0 ? routed : await resolve(NONE);
              const others = isRemembered ? heldIn.get(turn.sessionId) : undefined;
              heldIn.set(turn.sessionId, new Set([...(others ?? []), ...bodies]));
              return prompt;
            },
          };
        },
      };
    },
    companion: {
      name: "Skill 正文",
      begin: ({ session }) => ({
        hear(message) {
          if (message.type === "system" && message.subtype === "compact_boundary") heldIn.delete(session.id);
        },
      }),
    },
  };
}

/** What was quoted, or printed by a command, is what the request is about; and who sent it says nothing of the task. */
const requestIn = (message: string) =>
  parseQuotedFileBlocks(
    message
      .replace(/^<riziro_task_origin>[^]*?<\/riziro_task_origin>/, "")
      .replace(/<task_output>[^]*?<\/task_output>/g, ""),
  ).text;

const NONE: ReadonlySet<string> = new Set();
const NOTHING: RunSkillSnapshot = { skills: [], allowedSlugs: [] };
